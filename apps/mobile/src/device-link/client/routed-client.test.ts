/*
 * Checks which connection the routed client picks for a peer, whose events it lets through, and
 * when it starts and stops the connections beside its own. The real connection class is replaced
 * by a fake that writes its calls to the shared `log` under its name, so most expectations read as
 * an ordered list such as 'own start', 'own stop'. The configurations are made anew before each
 * test; a test changes them first and then calls `start`, which builds the client and empties the
 * log.
 */
import type { DeviceLinkEnvelope } from 'tamber-shared/envelope'
import { beforeEach, expect, test, vi } from 'vitest'
import { providerShareHostPeer, sharedTaskHostPeer } from '@/labels/computers/scoped-peers'
import { Listeners } from '@/lib/listeners'
import type { DeviceLinkClientOptions, DeviceLinkStatus } from './client-types'
import { type CrossAccountConfig, type LegacyConfig, RoutedDeviceLinkClient } from './routed-client'

/** A connection that only notes what it is told to do. */
vi.mock('./client', () => ({
  DeviceLinkClient: class {
    name: string
    status: DeviceLinkStatus = 'stopped'
    statuses = new Listeners<[DeviceLinkStatus]>()
    frames = new Listeners<[DeviceLinkEnvelope]>()
    acceptance: object = {}
    constructor(options: { name: string }) {
      this.name = options.name
    }
    /**
     * `log`, `task` and `share` are declared further down, while the mock is hoisted above them.
     * This works because they are read only when a method runs.
     */
    note(call: string) {
      log.push(`${this.name} ${call}`)
    }
    move(status: DeviceLinkStatus) {
      // Set before it is emitted, so that a handler which calls getStatus sees the new status.
      this.status = status
      this.statuses.emit(status)
    }
    /**
     * Goes online within the call, so the routed client's status handler runs before its
     * `super.start()` has returned.
     */
    start() {
      this.note('start')
      this.move('online')
    }
    stop() {
      this.note('stop')
      this.move('stopped')
    }
    connectNow() {
      this.note('connect')
    }
    getStatus = () => this.status
    onStatusChange = (handler: (status: DeviceLinkStatus) => void) => this.statuses.add(handler)
    /**
     * Has to be a prototype method, like the others that the routed client overrides: an instance
     * field would hide the override, and `super.onFrame` would find nothing.
     */
    onFrame(handler: (frame: DeviceLinkEnvelope) => void) {
      return this.frames.add(handler)
    }
    async openLink(peerId: string) {
      this.note(`openLink ${peerId}`)
      return this.acceptance
    }
    closeLink(peerId: string, reason: string) {
      this.note(`closeLink ${peerId} ${reason}`)
    }
    sendInvokeResult(peerId: string, id: string, result: { error?: { code: string } }) {
      this.note(`answer ${peerId} ${id} ${result.error?.code ?? 'ok'}`)
    }
    hasPendingRequestsTo = () => false
    /**
     * Each connection claims all four peers, so the merged list is right only if the client
     * filters it by its own routing.
     */
    getPeerLinkSnapshots() {
      return ['pc', 'old', task, share].map((deviceId) => ({ deviceId, path: this.name }))
    }
  },
}))

interface FakeConnection {
  name: string
  acceptance: object
  frames: Listeners<[DeviceLinkEnvelope]>
}
const fake = (connection: unknown) => connection as FakeConnection
const options = (name: string) => ({ name }) as unknown as DeviceLinkClientOptions
const task = sharedTaskHostPeer('t1', 'pc')
const share = providerShareHostPeer('s1', 'pc')
const scope = { kind: 'shared-task', resourceId: 't1' } as const

let log: string[]
let crossAccount: CrossAccountConfig
let legacy: LegacyConfig
let client: RoutedDeviceLinkClient
beforeEach(() => {
  log = []
  crossAccount = { options: options('cross'), active: () => true }
  legacy = {
    options: options('legacy'),
    active: () => false,
    useForPeer: (id) => id === 'old',
    primaryCapability: 'new',
  }
})
function start() {
  client = new RoutedDeviceLinkClient(options('main'), crossAccount, legacy)
  client.start()
  log.length = 0
}
const carrier = (peerId: string) => fake(client.connectionFor(peerId)).name
const frame = (fields: Partial<DeviceLinkEnvelope>): DeviceLinkEnvelope => ({ v: 1, kind: 'push', ...fields })

test('every peer has one connection, and a scope that was taken away has none that runs', () => {
  start()
  // 'old' is on 'main' although `useForPeer` names it, because the legacy connection is not
  // running.
  expect(['pc', 'old', task, share].map(carrier)).toEqual(['main', 'main', 'cross', 'cross'])
  const release = client.registerScopedConnection(scope, options('own'))
  expect([carrier(task), carrier(share), ...log]).toEqual(['own', 'cross', 'own start'])
  expect(
    client.getPeerLinkSnapshots().map(({ deviceId, path }) => `${deviceId === task ? 'task' : ''}${path}`),
  ).toEqual(['main', 'main', 'cross', 'taskown'])
  release()
  // The second call must do nothing: the log has a single 'own stop'.
  release()
  expect(log).toEqual(['own start', 'own stop'])
  // The name would not tell them apart, since the retired connection is built from the primary's
  // options and is called 'main' too. The status does, as the retired one is never started.
  expect(client.connectionFor(task).getStatus()).toBe('stopped')
  client.registerScopedConnection(scope, 'primary')
  expect(carrier(task)).toBe('main')
})

test('a connection speaks for its own scope only, also to those who listened before it came', () => {
  start()
  const heard: (string | undefined)[] = []
  const off = client.onFrame(({ src }) => void heard.push(src))
  const release = client.registerScopedConnection(scope, options('own'))
  const own = fake(client.connectionFor(task))
  for (const connection of [own, fake(client), fake(client.crossAccountConnection())]) {
    for (const src of [task, share, 'pc', undefined]) connection.frames.emit(frame({ src }))
  }
  // 'own' is heard for its task alone, 'main' and 'cross' for the three other sources each, which
  // makes 1 + 3 + 3 = 7. A frame without `src` is not taken from 'own'.
  expect(heard).toEqual([task, share, 'pc', undefined, share, 'pc', undefined])
  release()
  // After the release the task has a registration that is no longer live, so neither its former
  // connection nor the primary is heard for it.
  heard.length = 0
  for (const connection of [own, fake(client)]) connection.frames.emit(frame({ src: task }))
  off()
  fake(client).frames.emit(frame({ src: 'pc' }))
  expect(heard).toEqual([])
})

test('a device that moved to the encrypted road is refused on the old one, once for all listeners', () => {
  legacy.active = () => true
  start()
  const heard = vi.fn()
  client.onFrame(heard)
  client.onFrame(heard)
  const old = fake(client.connectionFor('old'))
  expect(old.name).toBe('legacy')
  old.frames.emit(frame({ kind: 'invoke', src: 'tv', id: '1' }))
  expect([carrier('tv'), heard.mock.calls.length]).toEqual(['legacy', 2])
  // The request came over the legacy connection, and its answer has to go back the same way.
  client.sendInvokeResult('tv', '1', { ok: true })
  old.frames.emit(frame({ kind: 'link-open', src: 'tv', id: '2', payload: { capabilities: ['new'] } }))
  old.frames.emit(frame({ kind: 'invoke', src: 'tv', id: '3' }))
  old.frames.emit(frame({ src: 'tv' }))
  // Of the three later frames one gets through, to two handlers, so the count goes from 2 to 4.
  expect([carrier('tv'), heard.mock.calls.length]).toEqual(['main', 4])
  // The filter runs once for each handler, so twice for the refused request '3', and still the
  // device must get one answer.
  expect(log).toEqual(['legacy answer tv 1 ok', 'legacy answer tv 3 CHANNEL_NOT_ALLOWED'])
})

test('a push on the old road does not draw a device there that the encrypted one knows', () => {
  legacy.active = () => true
  legacy.prefersPrimary = (_payload, peerId) => peerId === 'pc'
  start()
  const heard = vi.fn()
  client.onFrame(heard)
  for (const src of ['pc', 'tv']) fake(client.connectionFor('old')).frames.emit(frame({ src }))
  // The push from 'pc' is dropped and does not change its route; the one from 'tv' is heard and
  // moves 'tv' to the legacy connection.
  expect([carrier('pc'), carrier('tv'), heard.mock.calls.length]).toEqual(['main', 'legacy', 1])
})

test('a link over the old connection moves on when the device says that it can', async () => {
  legacy.active = () => true
  start()
  fake(client.connectionFor('old')).acceptance = { capabilities: ['new'] }
  await client.openLink('old', {} as never)
  // The device is asked over 'legacy' first. Its acceptance names the primary capability, so the
  // link is opened again over 'main', where 'old' stays although `useForPeer` still names it.
  expect([carrier('old'), ...log]).toEqual(['main', 'legacy openLink old', 'main openLink old'])
})

test('connections follow their configurations at the next change of the primary one, and all end with it', () => {
  // The client takes the `active` function once, in its constructor, so the answer has to change
  // through a variable; replacing `legacy.active` after `start` would have no effect.
  let isWanted = false
  legacy.active = () => isWanted
  crossAccount.useLegacyConnection = () => true
  start()
  expect(carrier(task)).toBe('cross')
  isWanted = true
  client.connectAllNow()
  expect([carrier(task), fake(client.crossAccountConnection()).name]).toEqual(['legacy', 'legacy'])
  client.registerScopedConnection(scope, options('own'))
  client.stop()
  const ends = ['main stop', 'own stop', 'legacy stop']
  // The legacy connection starts before the cross-account one stops, and is then told to connect
  // like any other that runs. At the end 'cross' is missing, as it had stopped already.
  expect(log).toEqual(['main connect', 'legacy start', 'cross stop', 'legacy connect', 'own start', ...ends])
  expect(client.hasOnlineConnection()).toBe(false)
})

test.each([
  ['INVALID_SCOPED_CONNECTION', { kind: 'shared-task', resourceId: 'x'.repeat(129) }],
  ['INVALID_SCOPED_CONNECTION', { kind: 'shared-task', resourceId: '.x' }],
  ['INVALID_SCOPED_CONNECTION', { kind: 'group', resourceId: 'x' }],
])('%s: %j', (error, invalid) => {
  start()
  // The scope is checked before the target is looked at, so 'blocked' fails here as well.
  expect(() => client.registerScopedConnection(invalid as typeof scope, 'blocked')).toThrow(error)
})
