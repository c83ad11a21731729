/*
 * Plays the whole path of a sealed notification against a test network: a phone registers, a
 * computer's session produces an event, and the phone opens it with the configuration it was last
 * given. A fake native module stands in for the phone's own service and keeps those
 * configurations. The steps build on one another, so their order matters.
 */
import { HOST } from 'tamber-shared/channels'
import { SEALED_EVENTS_PATH } from 'tamber-shared/notifications'
import { openSkeinNotification } from 'tamber-shared/skein/notifications'
import { expect, test, vi } from 'vitest'
import { joinNetwork } from '@/device-link/provider/testing/join-network'
import { mobileSkeinPushScope, mutateMobileSkeinPush } from '@/device-link/skein/skein-push'
import { type MobileSkeinDirectory, mobileSkeinDirectory } from '@/device-link/skein/skein-runtime'
import { provideNativeModule } from '@/platform/device/native-module.node'
import { writePushEnabled, writePushPreviewEnabled } from '../push/push-preferences'

const TOKEN = 'a-token-of-this-phone'

/** A phone that opens sealed notifications itself, and notes by what. */
function provideService() {
  let ticket = 0
  const configurations: string[] = []
  provideNativeModule('ZephynSealedNotifications', {
    beginNotificationScope: () => String(++ticket),
    async configureNotifications(given: string, text: string) {
      // Takes a configuration only under the newest ticket, so one begun before a reset is not
      // recorded.
      if (given === String(ticket)) configurations.push(text)
    },
    getListeningToken: async () => TOKEN,
  })
  return { configurations, latest: () => JSON.parse(configurations.at(-1) ?? '{}') }
}

test('a computer tells the phone what is new, and only the phone can read it', async () => {
  vi.stubEnv('SANDBOX_AGENT_PACE', '0')
  const { configurations, latest } = provideService()
  // Imported after the native module is provided, since loading it also installs the push
  // handlers.
  const { updateMobileSkeinNotificationTrust: update } = await import('./sealed-delivery')
  const { baseUrl, computer, runtime, operator } = await joinNetwork()
  const directory = () => mobileSkeinDirectory.get() as MobileSkeinDirectory
  await update(directory())
  // With notifications off, the update returns before it configures anything.
  expect(configurations).toEqual([])
  await writePushEnabled(true)
  await update(directory())
  await update(directory())
  // The second update finds the same content within the hour, and so does the registration's own
  // call, which leaves one configuration.
  expect(configurations).toHaveLength(1)
  expect(latest()).toMatchObject({
    preview: true,
    scope: mobileSkeinPushScope(),
    peers: { [computer]: expect.any(String) },
  })
  await writePushPreviewEnabled(false)
  expect(latest()).toMatchObject({ preview: false })

  const { invoke } = runtime.operations
  const { sessionId } = await invoke<{ sessionId: string }>(computer, HOST.createSession.channel, [
    { agentKind: 'claude-code' },
  ])
  await invoke(computer, HOST.input.enqueue.channel, [sessionId, { clientId: 'c1', text: 'Please run the tests' }, {}])
  const headers = { authorization: `Bearer ${TOKEN}` }
  const lines = (await fetch(baseUrl + SEALED_EVENTS_PATH, { headers })).body?.pipeThrough(new TextDecoderStream())
  let heard = ''
  for await (const part of lines ?? []) {
    heard += part
    // A line may come in several parts, so text is gathered until a non-blank one has ended.
    if (/\S+\n/.test(heard)) break
  }
  const opened = openSkeinNotification(latest(), /\S+/.exec(heard)?.[0] ?? '')
  expect(opened).toMatchObject({ category: 'session-needs-reply', collapseId: sessionId })
  // What passed through the operator must not show the category in plain text.
  expect(operator.heard).not.toContain('session-needs-reply')

  await mutateMobileSkeinPush('DELETE')
  // The token that opened the stream before is refused once the registration is gone.
  expect((await fetch(baseUrl + SEALED_EVENTS_PATH, { headers })).status).toBe(401)
})
