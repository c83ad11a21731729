/*
 * Runs the sandbox's computers: a table says which exist and which should run, and a map holds the
 * hosts that run now. Adding one writes its row, its device entry and its marks before the host
 * starts, because `start` reads them back. Starting and stopping change both map and table and
 * then tell the account's other computers. Many other methods just pass a call on to the host, if
 * there is one.
 */
import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { NEVER_SIGNED_IN } from 'computer/models/sign-ins'
import { nodeMachine } from 'computer/node/node-machine'
import { SqlStore } from 'computer/node/sql-store'
import type { Desk } from 'computer/remote-desktop/host-screen'
import { showcase } from 'computer/showcase/seed-showcase'
import type { Host, HostOptions, ScreenChange, TeammateChange } from 'computer/types'
import type { RegistryProvider } from 'model-providers/provider-registry'
import type { Clock } from 'tamber-shared/clock'
import type { OpenRecord } from 'tamber-shared/records'
import type { Devices } from './cloud/devices/devices.ts'
import type { HostServices } from './host-services.ts'
import { createHostRelayLink } from './relay/host-link.ts'
import type { Relay } from './relay/relay.ts'
import { notFound } from './server/reply.ts'
import type { State } from './state.ts'

export interface Computer {
  deviceId: string
  accountId: string
  name: string
  workFolder: string
  running: boolean
}

/**
 * Calls that reach into a host are no errors while the computer is off or its host lacks the
 * ability: they do nothing, or give 0, undefined or null. `stop`, and `start` for a computer that
 * isn't running, throw when the id is unknown.
 */
export interface Computers {
  list(): Computer[]
  /** Starts those that ran when the sandbox ended. */
  resume(): void
  /** Adds a computer and, unless `running` is false, starts it. A new one has neither projects nor tasks. */
  add(computer: {
    accountId: string
    name: string
    deviceId?: string
    running?: boolean
    isNew?: boolean
    isShowcase?: boolean
  }): Computer
  start(deviceId: string): void
  stop(deviceId: string): Promise<void>
  stopAll(): Promise<void>
  /** As its owner would in its settings; only a running computer keeps it. */
  setRemoteControl(deviceId: string, isEnabled: boolean): void
  directPaths(deviceId: string): number
  failDirectPaths(deviceId: string): void
  refuseNextDecision(deviceId: string): void
  holdAgents(isHeld: boolean): void
  hang(deviceId: string, ms: number): void
  setScreen(deviceId: string, change: ScreenChange): Promise<void>
  desk(deviceId: string): Promise<Desk | undefined>
  delayNextAnswer(deviceId: string, channel: string, ms: number): void
  refuseNextCall(deviceId: string, channel: string, holding?: string): void
  hangAfterNextCall(deviceId: string, channel: string): void
  setQuota(deviceId: string, providerId: string, usedPercent: number | null): void
  nameProject(deviceId: string, path: string, alias: string | null): void
  changeFavorite(deviceId: string, change: unknown): void
  addAutomation(deviceId: string, input: OpenRecord): { id: string } | undefined
  runAutomation(deviceId: string, id: string): void
  /** As from another phone: so many agents join the team of the task with this title. */
  addWorkers(deviceId: string, title: string, count: number, task?: string): void
  changeTeammate(deviceId: string, id: string, change: TeammateChange): void
  setCompanionLevel(deviceId: string, level: number): void
  /** The id of the task with this title, or of any when nothing is said. */
  findTask(deviceId: string, title?: string): string | null
  closeChannels(deviceId: string, names: readonly string[]): void
  offerModels(deviceId: string, count: number): void
  /** What a running computer can lend; null while it is off. */
  lends(deviceId: string): readonly RegistryProvider[] | null
  /** All of them ask the cloud at once what is new. */
  refreshModels(): void
}

export interface ComputerOptions {
  state: State
  clock: Clock
  relay: Relay
  devices: Devices
  /** False while a test has taken the relay away. */
  relayIsThere: () => boolean
  services: (accountId: string, deviceId: string) => HostServices
  /**
   * Each computer gets a folder of its own in here.
   */
  workFolder: string
  createHost: (options: HostOptions) => Host
}

/** Noted on a computer that holds one thing of everything that phones can show. */
const SHOWCASE = 'is showcase'

/**
 * UNIQUE keeps two computers from sharing a work folder: an insert that would clash throws.
 */
const MIGRATIONS = [
  `CREATE TABLE computers (
     device_id TEXT PRIMARY KEY, account_id TEXT NOT NULL, name TEXT NOT NULL, folder TEXT NOT NULL UNIQUE,
     running INTEGER NOT NULL) STRICT`,
]

/** The computers of this sandbox: each is a program of its own that can be started and killed. */
export function createComputers(options: ComputerOptions): Computers {
  const { state, clock, relay } = options
  state.migrate('computers', MIGRATIONS)
  // An entry here is what makes a computer count as running.
  const hosts = new Map<string, Host>()
  // Made anew for each use, since what it keeps lies in `state` under the device id. That is why
  // it also works for a computer that is off.
  const storeOf = (deviceId: string) => new SqlStore(state, deviceId, clock.now)

  // `running` comes from the map, not from the row: after a restart the row can still say 1 while
  // no host exists. The table holds only the last part of the folder, which is joined to the
  // present work folder here.
  const toComputer = (row: { device_id: string; account_id: string; name: string; folder: string }): Computer => ({
    deviceId: row.device_id,
    accountId: row.account_id,
    name: row.name,
    workFolder: join(options.workFolder, row.folder),
    running: hosts.has(row.device_id),
  })
  // `rowid` gives the order in which computers were added; `isFirst` in `start` depends on it.
  const list = () =>
    state.all<Parameters<typeof toComputer>[0]>('SELECT * FROM computers ORDER BY rowid').map(toComputer)
  const find = (deviceId: string) => {
    const computer = list().find((candidate) => candidate.deviceId === deviceId)
    if (!computer) throw notFound('This computer is not known')
    return computer
  }

  // An account's computers as their neighbours see them, including those that are off, which have
  // no providers and no workers.
  const computersOf = (accountId: string) =>
    list()
      .filter((computer) => computer.accountId === accountId)
      .map((computer) => ({
        ...computer,
        isRunning: computer.running,
        // A function, so the providers are asked for when they are needed, whereas `workers` and
        // `companionLevel` are read as the list is made.
        providers: () => hosts.get(computer.deviceId)?.providers?.() ?? [],
        workers: hosts.get(computer.deviceId)?.workers,
        companionLevel: hosts.get(computer.deviceId)?.companionLevel?.(),
      }))

  function start(deviceId: string): void {
    // Without this, a second host would replace the first in the map, and nothing could stop the
    // first any more.
    if (hosts.has(deviceId)) return
    const { accountId, name, workFolder } = find(deviceId)
    // Called for each link, so `signedInAt` is the time of that call and not of the start.
    const member = () => ({ accountId, deviceId, signedInAt: clock.now(), sessionId: `computer ${deviceId}` })
    const host = options.createHost({
      store: storeOf(deviceId),
      machine: nodeMachine,
      clock,
      name,
      deviceId,
      accountId,
      workFolder,
      isFirst: computersOf(accountId)[0]?.deviceId === deviceId,
      // Computed on each call, since neighbours are added, started and stopped while this host
      // runs.
      neighbours: () => computersOf(accountId).filter((other) => other.deviceId !== deviceId),
      ...options.services(accountId, deviceId),
      ...(storeOf(deviceId).value<boolean>(SHOWCASE, false) && showcase()),
      relay: createHostRelayLink(member, (...link) => (options.relayIsThere() ? relay.connect(...link) : null)),
    })
    // Entered before `host.start()`, so whatever the start sets off already finds this computer
    // running.
    hosts.set(deviceId, host)
    state.run('UPDATE computers SET running = 1 WHERE device_id = ?', deviceId)
    host.start()
    tellNeighbours(accountId, deviceId)
  }
  // After a start the computer itself is among those told. After a stop its host has left the map,
  // so it is passed over, as are others that are off.
  function tellNeighbours(accountId: string, deviceId: string): void {
    for (const other of computersOf(accountId)) hosts.get(other.deviceId)?.noticeNeighbour?.(deviceId)
  }
  // Leaves the row alone. `stopAll` thus keeps `running = 1`, and `resume` can start the same
  // computers next time; `stop` clears the mark itself.
  async function end(deviceId: string): Promise<void> {
    const host = hosts.get(deviceId)
    // Removed before the wait, so the computer counts as off while it stops, and a second call
    // finds no host to stop again.
    hosts.delete(deviceId)
    await host?.stop()
    // A killed program closes nothing by itself; its machine does.
    relay.disconnect((member) => member.deviceId === deviceId, 1001, 'computer stopped')
  }

  const computers: Computers = {
    list,
    add({ accountId, name, deviceId = randomUUID(), running = true, isNew = false, isShowcase = false }) {
      // "Ada's Workstation" with an id that begins with 5f0c becomes `adas-workstation-5f0c`. The
      // piece of the id keeps computers of the same name apart.
      const folder = `${name
        .toLowerCase()
        .replace(/['’]/g, '')
        .replace(/[^a-z0-9]+/g, '-')}-${deviceId.slice(0, 4)}`
      // Has to come before `start`, which looks the computer up in the table.
      state.run('INSERT INTO computers VALUES (?, ?, ?, ?, ?)', deviceId, accountId, name, folder, Number(running))
      // One that never ran is in the account's list all the same.
      const hello = { platform: 'linux', appVersion: '1.0.0', remoteControlEnabled: true, busy: false }
      options.devices.save({ accountId, deviceId, selfName: name, ...hello })
      // Both marks are written before the host starts, so it finds them at its first look into the
      // store.
      if (isNew) {
        const store = storeOf(deviceId)
        store.setValue('seeded', accountId)
        store.setValue(NEVER_SIGNED_IN, true)
      }
      // Kept in the store rather than handed to `start`, so the computer is still a showcase when
      // it is started again later.
      if (isShowcase) storeOf(deviceId).setValue(SHOWCASE, true)
      if (running) start(deviceId)
      return find(deviceId)
    },
    resume() {
      // Reads the column itself, because `list()` reports computers without a host as off, and
      // those are the ones to start.
      for (const row of state.all<{ device_id: string }>('SELECT device_id FROM computers WHERE running = 1'))
        start(row.device_id)
    },
    start,
    async stop(deviceId) {
      // Throws for an unknown computer before anything is stopped.
      const { accountId } = find(deviceId)
      await end(deviceId)
      state.run('UPDATE computers SET running = 0 WHERE device_id = ?', deviceId)
      tellNeighbours(accountId, deviceId)
    },
    // Works on a copy of the keys, since `end` removes entries from the map as it goes.
    stopAll: async () => void (await Promise.all([...hosts.keys()].map(end))),
    directPaths: (deviceId) => hosts.get(deviceId)?.directPaths?.() ?? 0,
    failDirectPaths: (deviceId) => hosts.get(deviceId)?.failDirectPaths?.(),
    refuseNextDecision: (deviceId) => hosts.get(deviceId)?.refuseNextDecision?.(),
    // Reaches the hosts that run now; one started later isn't told.
    holdAgents(isHeld) {
      for (const host of hosts.values()) host.holdAgents?.(isHeld)
    },
    hang: (deviceId, ms) => hosts.get(deviceId)?.hang?.(ms),
    // `async` gives the caller a promise even when there is no host to answer.
    setScreen: async (deviceId, change) => hosts.get(deviceId)?.setScreen?.(change),
    desk: async (deviceId) => hosts.get(deviceId)?.desk?.(),
    delayNextAnswer: (deviceId, channel, ms) => hosts.get(deviceId)?.delayNextAnswer?.(channel, ms),
    refuseNextCall: (deviceId, channel, holding) => hosts.get(deviceId)?.refuseNextCall?.(channel, holding),
    hangAfterNextCall: (deviceId, channel) => hosts.get(deviceId)?.hangAfterNextCall?.(channel),
    setQuota: (deviceId, providerId, usedPercent) => hosts.get(deviceId)?.setQuota?.(providerId, usedPercent),
    offerModels: (deviceId, count) => hosts.get(deviceId)?.offerModels?.(count),
    // Null stands for a computer that is off, which differs from an empty list: one that runs but
    // lends nothing.
    lends: (deviceId) => hosts.get(deviceId)?.lends?.() ?? null,
    // Starts all refreshes without waiting for them, so returning doesn't mean that the new models
    // are there.
    refreshModels() {
      for (const host of hosts.values()) void host.refreshModels?.()
    },
    closeChannels: (deviceId, names) => hosts.get(deviceId)?.closeChannels?.(names),
    addAutomation: (deviceId, input) => hosts.get(deviceId)?.addAutomation?.(input),
    // The host takes a task's id, so the title is resolved here first, from the computer's store.
    addWorkers(deviceId, title, count, task) {
      hosts.get(deviceId)?.addWorkers?.(computers.findTask(deviceId, title) ?? '', count, task)
    },
    runAutomation: (deviceId, id) => hosts.get(deviceId)?.runAutomation?.(id),
    changeTeammate: (deviceId, id, change) => hosts.get(deviceId)?.changeTeammate?.(id, change),
    setCompanionLevel: (deviceId, level) => hosts.get(deviceId)?.setCompanionLevel?.(level),
    changeFavorite: (deviceId, change) => hosts.get(deviceId)?.changeFavorite?.(change),
    nameProject: (deviceId, path, alias) => hosts.get(deviceId)?.nameProject?.(path, alias),
    // Reads the store instead of asking the host, so it answers for a computer that is off too.
    // Without a title the first task in the store is taken; null means that none fits.
    findTask(deviceId, title) {
      const tasks = storeOf(deviceId).sessions()
      return tasks.find((task) => title === undefined || task.title === title)?.id ?? null
    },
    setRemoteControl: (deviceId, isEnabled) => hosts.get(deviceId)?.setRemoteControl?.(isEnabled),
  }
  return computers
}
