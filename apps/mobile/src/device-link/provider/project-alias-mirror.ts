import { isChannelRefused } from 'tamber-shared/remote-errors'
import { type HostProjectAliasesSnapshot, parseHostProjectAliasesSnapshot } from '@/labels/projects/project-aliases'
import { createSlots } from '@/lib/slots'
import { createStore } from '@/lib/store'

const READS_AT_ONCE = 6
/** A host without aliases: lookups answer at once instead of waiting. */
const NO_ALIASES: HostProjectAliasesSnapshot = { aliases: [], platform: '' }

export type ProjectAliasSnapshots = ReadonlyMap<string, HostProjectAliasesSnapshot>
export type ReadProjectAliases = () => Promise<unknown>
/** Whether a read is still wanted; asked once more with the answer before that is shown. */
export type ProjectAliasGuard = (snapshot?: HostProjectAliasesSnapshot) => boolean

interface Reading {
  read: ReadProjectAliases
  isCurrent: ProjectAliasGuard
  /** Moves when the aliases changed on the host: an answer begun before is followed by another read. */
  revision: number
  pending: Promise<void> | null
}

/** The project aliases of every computer, read by few at a time and shown until something newer is known. */
export function createProjectAliasMirror() {
  const snapshots = createStore<ProjectAliasSnapshots>(new Map())
  const readings = new Map<string, Reading>()
  const withSlot = createSlots(READS_AT_ONCE)

  /** True when the aliases must be read again. */
  async function readOnce(deviceId: string, reading: Reading): Promise<boolean> {
    const isWanted = () => readings.get(deviceId) === reading
    if (!isWanted() || !reading.isCurrent()) return false
    const { revision, isCurrent, read } = reading
    let snapshot: HostProjectAliasesSnapshot | null = null
    try {
      snapshot = parseHostProjectAliasesSnapshot(await read())
    } catch (error) {
      if (isChannelRefused(error)) snapshot = NO_ALIASES
    }
    if (!isWanted()) return false
    if (reading.revision !== revision) return true
    const isAccepted = snapshot === NO_ALIASES ? isCurrent() : snapshot && isCurrent(snapshot)
    if (snapshot && isAccepted) show(deviceId, snapshot)
    return false
  }

  async function readUntilCurrent(deviceId: string, reading: Reading): Promise<void> {
    await Promise.resolve()
    while (readings.get(deviceId) === reading && (await withSlot(() => readOnce(deviceId, reading)))) {}
    reading.pending = null
  }

  function start(deviceId: string, read: ReadProjectAliases, isCurrent: ProjectAliasGuard, isOutdated: boolean) {
    const reading = readings.get(deviceId) ?? { read, isCurrent, revision: 0, pending: null }
    readings.set(deviceId, reading)
    reading.read = read
    reading.isCurrent = isCurrent
    if (isOutdated) reading.revision++
    reading.pending ??= readUntilCurrent(deviceId, reading)
    return reading.pending
  }

  function show(deviceId: string, snapshot: HostProjectAliasesSnapshot): void {
    const shown = snapshots.get().get(deviceId)
    if (JSON.stringify(shown) !== JSON.stringify(snapshot)) {
      snapshots.set((current) => new Map(current).set(deviceId, snapshot))
    }
  }

  return {
    getSnapshot: snapshots.get,
    subscribe: snapshots.subscribe,
    /** Joins a read that runs. */
    refresh: (deviceId: string, read: ReadProjectAliases, isCurrent: ProjectAliasGuard = () => true): Promise<void> =>
      start(deviceId, read, isCurrent, false),
    /** A read that runs is followed by another. */
    invalidate: (
      deviceId: string,
      read: ReadProjectAliases,
      isCurrent: ProjectAliasGuard = () => true,
    ): Promise<void> => start(deviceId, read, isCurrent, true),
    /** Drops the read on its way; what is shown stays. */
    suspend: (deviceId: string): void => void readings.delete(deviceId),
    remove(deviceId: string): void {
      readings.delete(deviceId)
      if (!snapshots.get().has(deviceId)) return
      const rest = new Map(snapshots.get())
      rest.delete(deviceId)
      snapshots.set(rest)
    },
    clear(): void {
      readings.clear()
      if (snapshots.get().size > 0) snapshots.set(new Map())
    },
  }
}
