/*
 * Builds a world for outbox tests in which sockets, the phone's disk and the clock are in the
 * test's control. What must outlive a crash, the disk map and the computer's record, belongs to
 * the world, while startPhone and startHost each begin a run on top of it. A phone that was killed
 * is held back by a flag, and its disk calls never settle. Time moves through pass, which until
 * and restartHost build on. end comes last, since it closes the database and deletes the folder.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createHost } from 'computer/create-host'
import { newSession } from 'computer/data/sessions'
import { nodeMachine } from 'computer/node/node-machine'
import { SqlStore } from 'computer/node/sql-store'
import type { Host, HostOptions } from 'computer/types'
import { getMobileAuthOwner, isMobileAuthOwnerCurrent, setMobileAuthOwner } from '@/auth/auth-owner'
import type { DeviceLinkSocket } from '@/device-link/client/client-types'
import { RoutedDeviceLinkClient } from '@/device-link/client/routed-client'
import { DeviceLinkRuntime } from '@/device-link/provider/device-link-runtime'
import { ProviderState } from '@/device-link/provider/provider-state'
import { resetDeviceResponsivenessTracking } from '@/device-link/provider/unresponsive-devices'
import { ManualClock } from '@/lib/manual-clock'
import { createDevices } from '../../../../../../packages/sandbox/src/cloud/devices/devices.ts'
import { createFrameFaults } from '../../../../../../packages/sandbox/src/faults/frame-faults.ts'
import { createHostRelayLink } from '../../../../../../packages/sandbox/src/relay/host-link.ts'
import { createRelay } from '../../../../../../packages/sandbox/src/relay/relay.ts'
import { openState } from '../../../../../../packages/sandbox/src/state.ts'
import { createSessionCreations } from '../../new-session/creation/session-creations'
import { createWorktreeLedger } from '../../new-session/worktrees/worktree-ledger'
import { createOutboxService } from '../delivery/outbox-service'
import { createDurableOutbox, type OutboxStore } from '../records/durable-outbox'
import { buildOutboxItem } from '../records/outbox-item'
import type { OutboxRecord } from '../records/outbox-record'

export const COMPUTER = '22222222-0000-4000-8000-000000000002'
const PHONE = '11111111-0000-4000-8000-000000000001'
const ACCOUNT = 'ada'

export type World = ReturnType<typeof createWorld>
export type Phone = ReturnType<World['startPhone']>

/** The app's own client and outbox, the sandbox's relay and computer, and time in the hand of the test. */
export function createWorld(more: Partial<HostOptions> = {}) {
  const clock = new ManualClock()
  const state = openState(':memory:')
  const folder = mkdtempSync(join(tmpdir(), 'zephyn-outbox-'))
  const devices = createDevices(state, clock)
  const faults = createFrameFaults(clock)
  const relay = createRelay({
    devices,
    gate: faults,
    capabilities: [],
    scopes: { route: () => 'FORBIDDEN' },
    notify: () => null,
  })
  const memberOf = (deviceId: string) => ({
    accountId: ACCOUNT,
    deviceId,
    signedInAt: clock.now(),
    sessionId: deviceId,
  })
  const record = new SqlStore(state, COMPUTER, clock.now)
  const disk = new Map<string, string>()
  const cancelled = new Set<string>()
  // The owner is module state, so it has to be set before startPhone reads it, and worlds in one
  // process share it.
  setMobileAuthOwner(ACCOUNT)

  let run = 0
  const startHost = (): Host => {
    // Starting and stopping both raise the number: the first run is 1, stopping makes it 2, the
    // next run is 3. A git call made late by run 1 then sees 3 and gets a promise that never
    // settles.
    const thisRun = ++run
    const { git } = more
    const host = createHost({
      store: record,
      machine: nodeMachine,
      clock,
      relay: createHostRelayLink(() => memberOf(COMPUTER), relay.connect),
      objects: { put: async (name) => name, get: async () => null },
      workFolder: folder,
      name: 'Desk',
      deviceId: COMPUTER,
      accountId: ACCOUNT,
      agentPace: 0,
      ...more,
      // A program that was ended starts nothing any more.
      ...(git && { git: (args, cwd) => (run === thisRun ? git(args, cwd) : new Promise(() => undefined)) }),
    })
    host.start()
    return host
  }
  let host = startHost()

  /** Sockets carry text, and never within the call that sends it. */
  function openRelaySocket(): DeviceLinkSocket {
    const handlers = new Map<string, (...args: unknown[]) => void>()
    let isOpen = true
    const end = (code: number, reason: string) => {
      // The close handler is called at most once, whether the phone or the relay ends the socket
      // first.
      if (!isOpen) return
      isOpen = false
      setImmediate(() => handlers.get('close')?.(code, reason))
    }
    const link = relay.connect(memberOf(PHONE), {
      // isOpen is read when the text is delivered as well as being cleared at once by end, so what
      // is under way when the socket ends is lost.
      send: (text) => void setImmediate(() => isOpen && handlers.get('message')?.(text)),
      close: end,
      bufferedBytes: () => 0,
    })
    const close = () => {
      end(1000, '')
      link.closed()
    }
    setImmediate(() => isOpen && handlers.get('open')?.())
    return {
      on: (event: string, handler: (...args: never[]) => void) =>
        void handlers.set(event, handler as (...args: unknown[]) => void),
      send: (text) => void setImmediate(() => isOpen && link.receive(text)),
      close,
      terminate: close,
    }
  }

  /** One run of the app. `dieAtWrite` ends it at that write to the disk, just before or just after it. */
  function startPhone(death: { atWrite: number; after: boolean } | null = null) {
    resetDeviceResponsivenessTracking()
    const owner = getMobileAuthOwner()
    let isAlive = true
    let writes = 0
    const never = new Promise<never>(() => undefined)
    // Sets and removals count together. With atWrite 3 and after false, writes 1 and 2 change the
    // disk, and the third leaves it as it was and kills the phone; with after true the third
    // change lands first. Either way the caller never hears back, as in a real crash: the promise
    // stays pending.
    const write = async (change: () => void): Promise<void> => {
      if (!isAlive) return never
      writes += 1
      const dies = death?.atWrite === writes
      if (!dies || death?.after) change()
      if (dies) kill()
      await (isAlive ? undefined : never)
    }
    const store: OutboxStore = {
      getAllKeys: async () => (isAlive ? [...disk.keys()] : never),
      getItem: async (key) => (isAlive ? (disk.get(key) ?? null) : never),
      setItem: (key, value) =>
        write(() => {
          disk.set(key, value)
          // The ledger is given the same store; a value without cleanupOutcome is simply kept.
          // Being inside the change, this notes a cancellation only if it reached the disk.
          const { item, cleanupOutcome } = JSON.parse(value) as OutboxRecord
          if (cleanupOutcome === 'cancelled') cancelled.add(item.clientId)
        }),
      removeItem: (key) => write(() => disk.delete(key)),
    }
    const outbox = createDurableOutbox(store)
    const ledger = createWorktreeLedger(store, clock.now)
    const creations = createSessionCreations({ outbox, ledger, clock })
    const runtime = new DeviceLinkRuntime({
      state: new ProviderState(),
      owner,
      deviceId: PHONE,
      deviceName: 'Phone',
      appVersion: '1.0.0',
      isScopeCurrent: () => isAlive && isMobileAuthOwnerCurrent(owner),
      getAccessToken: async () => 'token',
      apiFetch: async <Answer>() => ({ devices: [] }) as Answer,
      openRelaySocket,
      createClient: (options) => new RoutedDeviceLinkClient(options),
      isAppActive: () => true,
      readNetwork: async () => ({ type: 'WIFI', isConnected: true, isInternetReachable: true }),
      clock,
    })
    runtime.start()
    const service = createOutboxService({
      ...{ outbox, creations },
      getLink: () => ({ ...runtime.state.published.get(), ...runtime.operations }),
      getAccessToken: async () => 'token',
      isForeground: () => isAlive,
      cacheHistory: async () => true,
      clock,
      intervalMs: 1_000,
    })
    const unsubscribe = runtime.state.published.subscribe(() => isAlive && service.wake())

    function kill(): void {
      if (!isAlive) return
      // The flag falls first, so nothing that the stops below set off can still write to the disk.
      // A second kill does nothing.
      isAlive = false
      unsubscribe()
      service.stop()
      runtime.stop()
    }
    return {
      ...{ outbox, ledger, creations, owner },
      runtime,
      kill,
      get isAlive() {
        return isAlive
      },
      find: (clientId: string) => outbox.getSnapshot().find(({ item }) => item.clientId === clientId),
      // Fields in more win over the defaults, for example another state or createdAt. When the
      // phone dies at this write the promise may stay pending, so a test that plans a death should
      // not simply await it.
      async send(sessionId: string, clientId: string, text: string, more: Partial<OutboxRecord> = {}): Promise<void> {
        const item = buildOutboxItem({
          clientId,
          sessionId,
          text,
          permissionModeAtSend: 'default',
          readyAttachments: [],
          claimedUploads: [],
        })
        const fields = { version: 1, accountId: owner.accountKey, deviceId: COMPUTER, item, uploads: [] } as const
        await outbox.add({ ...fields, state: 'queued', createdAt: clock.now(), ...more })
      },
    }
  }

  return {
    clock,
    folder,
    /** Another phone: nothing of the one before is left. */
    forgetPhone: () => disk.clear(),
    /** Inputs of which the phone has said that they were never delivered. */
    cancelled,
    faults,
    record,
    startPhone,
    addSession: (source = 'app') => record.saveSession({ ...newSession(record.time()), workingDir: folder, source }).id,
    /** The client ids of what the user said there, as the computer keeps it. */
    said: (sessionId: string) =>
      record
        .messages(sessionId)
        .filter(({ role }) => role === 'user')
        .map(({ clientId }) => clientId as string),
    cut: () => relay.disconnect(() => true, 1001, 'cut'),
    // The slash keeps an id from matching the end of a longer one: 7-1 is not found in a key that
    // ends in /17-1.
    isOnDisk: (clientId: string) => [...disk.keys()].some((key) => key.endsWith(`/${encodeURIComponent(clientId)}`)),
    stopHost,
    async restartHost(downMs = 0) {
      await stopHost()
      await pass(downMs)
      host = startHost()
    },
    pass,
    // Looks before it lets time pass, in steps of 50 ms. When the limit runs out it returns false
    // and does not throw, so the caller has to look at the result.
    async until(isDone: () => boolean, limitMs = 600_000) {
      const end = clock.now() + limitMs
      while (!isDone() && clock.now() < end) await pass(50)
      return isDone()
    },
    async end() {
      // The host goes before the database that its store writes to. A phone still running is not
      // stopped here.
      await host.stop()
      state.close()
      rmSync(folder, { recursive: true, force: true })
    },
  }

  async function stopHost(): Promise<void> {
    // Raised before the host stops, so that git calls made while it is stopping hang as well.
    run += 1
    await host.stop()
    relay.disconnect(({ deviceId }) => deviceId === COMPUTER, 1001, 'computer stopped')
  }

  /** Lets time go by, with room for what travels between the two. */
  async function pass(ms: number): Promise<void> {
    // pass(60) goes 25, 25, 10. The turn after each step lets the sockets' setImmediate callbacks
    // run, so texts arrive between steps and not after all the time has gone; pass(0) gives no
    // such turn.
    for (let left = ms; left > 0; left -= 25) {
      await clock.advance(Math.min(25, left))
      await new Promise((resolve) => void setImmediate(resolve))
    }
  }
}
