/*
 * Runs the phone's device-link runtime against a sandbox relay and a host made by the real
 * createHost, with no mocked transport between them. One sandbox serves all tests, while each test
 * starts a new phone through connect(). Faults are caused through the control client, and the
 * tests then wait for the phone to recover without helping it.
 */
import { createHost } from 'computer/create-host'
import type { SessionRecord } from 'tamber-shared/records'
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { EDITION_MANIFEST } from '@/auth/endpoints/builtin-manifests'
import { applyResolvedClientEndpoints } from '@/auth/session-realm'
import { remoteSessionStore } from '@/sessions/store/remote-session-store'
import { createSandboxControl, type SandboxControl } from '../../../../../packages/sandbox/src/control-client.ts'
import { type Sandbox, startSandbox } from '../../../../../packages/sandbox/src/sandbox.ts'
import type { DeviceLinkRuntime } from './device-link-runtime'
import { subscribeRemoteProjectOrderChanged } from './host-project-order'
import { createMobileTamberTransport } from './host-transport'
import { connectSessionMirror } from './session-mirror'
import { startNewPhone } from './testing/start-phone'

let sandbox: Sandbox
let control: SandboxControl
let runtime: DeviceLinkRuntime | null = null

beforeAll(async () => {
  // Port 0 lets the system pick a free port, so the address is known only from sandbox.origin
  // afterwards.
  sandbox = await startSandbox({ port: 0, password: 'test', createHost })
  control = createSandboxControl(sandbox.origin)
  // The phone's endpoints must point at the sandbox before the first phone starts.
  applyResolvedClientEndpoints({ ...EDITION_MANIFEST, deviceLinkApiBaseUrl: sandbox.origin, region: null })
  connectSessionMirror(remoteSessionStore)
})
afterEach(() => runtime?.stop())
afterAll(() => sandbox.close())

async function connect() {
  const started = await startNewPhone(sandbox.origin, control)
  // Kept outside the test so that afterEach can stop it even when an assertion fails.
  runtime = started.runtime
  const { operations } = started.runtime
  const host = createMobileTamberTransport({ deviceId: started.computer, invoke: operations.invoke })
  return { ...operations, computer: started.computer, host }
}

/**
 * Recovery has no fixed duration, so a check is repeated every 50 ms and fails the test only after
 * 15 seconds.
 */
const until = (check: () => void | Promise<void>) => vi.waitFor(check, { timeout: 15_000, interval: 50 })

test('a session followed on a real computer is whole again after the relay was away', async () => {
  const { computer, host, openLink, subscribe, invoke, readDeviceList, getSubscriptionIdentity } = await connect()
  const { devices } = await readDeviceList()
  expect(devices.find(({ deviceId }) => deviceId === computer)).toMatchObject({ online: true, isSelf: false })

  const accept = await openLink(computer)
  expect(accept.capabilities).toContain('reliable-transport-v1')
  const sessions = await invoke<SessionRecord[]>(computer, 'local-db:sessions:list', [50, 'all'])
  const sessionId = sessions.find(({ title }) => title === 'Explain the watering rules')?.id as string
  const topics = ['sessions', `session:${sessionId}`]
  await subscribe('test', computer, topics)
  // The number stands for this one subscription. It is kept to compare with later, since a
  // different value shows that the phone has subscribed anew.
  const identity = getSubscriptionIdentity(computer, topics)
  expect(identity).toEqual(expect.any(Number))
  remoteSessionStore.enterSessionMessageDetail(sessionId)

  // The turn goes on while the phone is cut off, twice, and frames are lost besides.
  await control.faultFrames({ do: 'drop', chance: 0.05, seed: 7 })
  // Sent while about one frame in twenty is being dropped, so the request itself depends on the
  // transport making up for losses. The fixed seed keeps the choice of frames from being random
  // between runs.
  await invoke(computer, 'tamber:input:enqueue', [sessionId, { clientId: 'c1', text: 'Water the basil' }, {}])
  await control.closeConnections({})
  await control.takeRelayAway(300)
  // Waits for the first recovery to have subscribed before cutting the connection again; otherwise
  // both cuts could fall into one outage.
  await until(() => expect(getSubscriptionIdentity(computer, topics)).not.toBe(identity))
  await control.closeConnections({})
  // Losses end here, but what was missed before still has to be made good by the phone.
  await control.clearFaults()
  // Both sides are read anew on each try, because the turn may still be running and rows may still
  // arrive.
  await until(async () => {
    const rows = await host.listMessages(sessionId, { limit: 20 })
    expect(rows.find(({ role }) => role === 'assistant')).toMatchObject({ agentMeta: { turnCompleted: true } })
    const shown = remoteSessionStore.getMessages(sessionId).map(({ id }) => id)
    // The host lists messages in the opposite order to the store, hence the reversal. Comparing
    // whole id lists catches gaps, duplicates and wrong order alike.
    expect(shown).toEqual(rows.map(({ id }) => id).reverse())
  })
})

test('computers that are switched off or away refuse at once and come back by themselves', async () => {
  const { computer, openLink, subscribe, invoke, getPresenceAvailability, getSubscriptionIdentity } = await connect()
  await openLink(computer)
  await subscribe('test', computer, ['sessions'])
  const list = () => invoke(computer, 'local-db:sessions:list', [1, 'all'])

  await control.setPresence(computer, { remoteControlEnabled: false })
  // The refusal is tested only once the phone has learned of the change.
  await until(() => expect(getPresenceAvailability(computer)).toBe(false))
  await expect(list()).rejects.toMatchObject({ code: 'REMOTE_DISABLED' })
  await control.setPresence(computer, { remoteControlEnabled: true })
  // The test doesn't subscribe again itself; the topics given at the start have to be restored by
  // the runtime.
  await until(() => expect(getSubscriptionIdentity(computer, ['sessions'])).toEqual(expect.any(Number)))
  await list()

  await control.stopComputer(computer)
  await until(() => expect(getPresenceAvailability(computer)).toBe(false))
  // A stopped computer is told apart from one with remote control switched off by its error code.
  await expect(list()).rejects.toMatchObject({ code: 'DEVICE_OFFLINE' })
  await control.startComputer(computer)
  await until(() => expect(getSubscriptionIdentity(computer, ['sessions'])).toEqual(expect.any(Number)))
  await list()
})

test('whoever only follows a computer hears from it, also when the phone starts over', async () => {
  // openLink is left out on purpose: subscribing alone must be enough to receive pushes.
  const { computer, subscribe, invoke, getSubscriptionIdentity } = await connect()
  const heard = vi.fn()
  onTestFinished(subscribeRemoteProjectOrderChanged(heard))
  await subscribe('test', computer, ['sessions'])
  for (const round of [1, 2]) {
    // The second time this call leaves before any link stands.
    const { ownerStamp } = await invoke<{ ownerStamp: object }>(computer, 'sidebar-settings:get-project-order')
    // The push can only arrive once the subscription stands, so the change is made after that.
    await until(() => expect(getSubscriptionIdentity(computer, ['sessions'])).toEqual(expect.any(Number)))
    // The order carries the owner stamp that the host has just given, so that it belongs to the
    // host's present owner.
    const order = { ...ownerStamp, manualProjectOrder: [], projectOrder: 'custom' }
    await invoke(computer, 'sidebar-settings:apply-project-order', [order])
    // The mock is not reset between rounds, so the count must be exactly 1 and then 2; a push
    // delivered twice would show up here.
    await until(() => expect(heard).toHaveBeenCalledTimes(round))
    // Restarting the client drops its connection but keeps the runtime, so the second round relies
    // on what the runtime remembers of the subscription.
    runtime?.state.client?.stop()
    runtime?.state.client?.start()
  }
})
