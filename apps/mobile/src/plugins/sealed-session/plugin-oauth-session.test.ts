/*
 * Runs the phone's side of the sealed plugin channel against a test computer: a typed key must
 * arrive without being readable on the way, and a changed identity or greeting must be refused.
 * `ask` brings an agent to the point where it waits for a plugin, `open` starts a session for one
 * of its steps, and `enterKey` runs a whole authorization over such a session. What `open` sends
 * and receives is noted in `sent`, from which the tests read the order of calls and their secrecy.
 */
import { startComputer, type TestComputer } from 'computer/testing/test-phone'
import type { InteractionRequest } from 'tamber-shared/records'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { getMobileAuthOwner, setMobileAuthOwner } from '@/auth/auth-owner'
import { randomUuid } from '@/platform/device/crypto'
import { type PluginAuthorizationOptions, runMobilePluginAuthorization } from '../authorization/plugin-authorization'
import { mobilePluginSetupActions, type PluginSetupNativeAction } from '../setup/native-actions'
import { pluginOauthPlatformCrypto } from './platform-crypto'
import { openMobilePluginOauthSession } from './plugin-oauth-session'

let computer: TestComputer
let sent: { channel: string; text: string }[]

beforeEach(async () => {
  // An account of its own for each test: what the phone knows of a computer stays.
  const accountId = randomUuid()
  // Must be the account that the computer is started with: a session refuses a computer that
  // belongs to another one.
  setMobileAuthOwner(accountId, 'cn')
  sent = []
  computer = startComputer({ accountId })
  await computer.phone.open()
})
afterEach(() => computer.end())

/** A task whose agent waits for a plugin; gives the request as it stands at that moment. */
async function ask(text: string): Promise<() => Promise<InteractionRequest>> {
  const { phone } = computer
  const sessions = await phone.invoke<{ id: string; title: string }[]>('local-db:sessions:list')
  const session = sessions.find(({ title }) => title.startsWith('Explain the watering'))
  await phone.invoke('tamber:send', session?.id, text)
  const read = async () => {
    const pending = await phone.invoke<{ request: InteractionRequest }[]>(
      'tamber:get-pending-interactions',
      session?.id,
    )
    return pending.find(({ request }) => request.kind === 'plugin_setup')?.request as InteractionRequest
  }
  // Polls until the request is there: despite its cast, `read` gives undefined while no setup is
  // pending.
  await vi.waitUntil(read)
  return read
}

async function open(step: PluginSetupNativeAction, change: (reply: unknown) => unknown = (reply) => reply) {
  return openMobilePluginOauthSession({
    ...{ deviceId: 'computer', peer: 'phone', owner: getMobileAuthOwner(), wispId: step.wispId, action: step.action },
    assertCurrent: () => undefined,
    async invoke(request) {
      const reply = await computer.phone.invoke('device-link:plugin-oauth:v3', request)
      // Noted before `change` touches the reply, so `sent` holds what the computer really
      // answered.
      sent.push({ channel: String((request as { op: string }).op), text: JSON.stringify([request, reply]) })
      return change(reply)
    },
  })
}

async function enterKey(step: PluginSetupNativeAction, key: string): Promise<void> {
  if (step.kind !== 'secret') throw new Error('This step asks for no key')
  const session = await open(step)
  const options: PluginAuthorizationOptions = {
    ...{ crypto: pluginOauthPlatformCrypto, action: step.action, kind: 'secret', invoke: session.request },
    ...{ secretPresentation: step.secret, inputSecret: key },
    ...{ assertCurrent: () => undefined, clearInput: () => undefined, pause: async () => undefined },
    showAuthorization: async () => undefined,
  }
  await runMobilePluginAuthorization(options)
  // The run has to remove the typed key from the very object it was given, which is why `options`
  // is kept in a variable.
  expect(options.inputSecret).toBeUndefined()
}

const keyStep = (request: InteractionRequest) =>
  mobilePluginSetupActions(request).find(({ kind }) => kind === 'secret') as PluginSetupNativeAction

test('a typed key reaches the plugin, and nobody on the way can read it', async () => {
  const request = await ask('$meter')
  await enterKey(keyStep(await request()), 'wm-fern-and-moss')
  const steps = (await request()).steps as { id: string; phase: string }[]
  expect(steps.find(({ id }) => id === 'key')?.phase).toBe('satisfied')
  // Opening the session makes the first two calls; each `exchange` is one sealed request of the
  // authorization.
  expect(sent.map(({ channel }) => channel)).toEqual(['identity', 'hello', 'exchange', 'exchange'])
  // `sent` holds requests and replies alike, so a piece of the typed key showing in either
  // direction fails the test.
  expect(sent.map(({ text }) => text).join()).not.toMatch(/fern|Without it the meter/)
})

test('nothing is sealed to a computer that suddenly has another identity', async () => {
  const step = keyStep(await (await ask('$meter'))())
  ;(await open(step)).dispose()
  // The opening above has stored the computer's first key on the phone. With its own record
  // emptied, the computer shows another key next time.
  computer.options.store.setValue('plugin identity', null)
  sent = []
  await expect(open(step)).rejects.toThrow('PLUGIN_AUTHORIZATION_IDENTITY_CHANGED')
  // The stored key is compared after the greeting is verified, so `hello` still goes out, but no
  // `exchange` follows.
  expect(sent.map(({ channel }) => channel)).toEqual(['identity', 'hello'])
})

test('a greeting that somebody has changed on the way is refused', async () => {
  const step = keyStep(await (await ask('$meter'))())
  const lasting = (reply: unknown) => {
    // Only the greeting has a signature, so the identity reply passes as it is. One millisecond
    // less keeps the expiry plausible: the time checks still hold, and the signature alone can
    // give the change away.
    const { expiresAtMs, signature } = reply as { expiresAtMs: number; signature?: string }
    return signature ? { ...(reply as object), expiresAtMs: expiresAtMs - 1 } : reply
  }
  await expect(open(step, lasting)).rejects.toThrow('OAUTH_BRIDGE_UNAVAILABLE')
})
