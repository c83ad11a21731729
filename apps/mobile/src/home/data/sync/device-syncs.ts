/*
 * Keeps one record for each followed computer and brings its tasks into the store. setDevices
 * decides who is followed; a sync waits for its place in the limiter, opens the link, subscribes,
 * reads the lists and applies the outcome, after which the schedule index is loaded with lower
 * priority. Every await may outlast the record it works for, so answers count only while that very
 * record still stands in the map. Progress and failures go to the shared home state: show reports
 * a single computer, publish sums up all of them.
 */
import { SESSIONS_TOPIC } from 'tamber-shared/event-topics'
import type { HomeDeviceSyncError } from '@/device-link/notice/connection-feedback'
import { restoreDeviceMirrors } from '@/device-link/provider/device-mirrors'
import { withTransientRemoteRetry } from '@/device-link/provider/transient-retry'
import { createRemoteReadRecovery } from '@/device-link/remote-sync/read-recovery'
import { formatRemoteError } from '@/lib/remote-error'
import { loadDeviceSessionScheduleIndex } from '@/resources/schedules/device-schedule-index'
import { remoteScheduleEventStore } from '@/resources/schedules/remote-schedule-event-store'
import { getScheduleIndexInvalidationVersion } from '@/resources/schedules/schedule-index-cache'
import {
  invalidateRunningSessionScheduleEntries,
  replaceSessionScheduleIndexEntries,
} from '@/resources/schedules/schedule-index-entries'
import type { HomeStatusFilter } from '../list/home-presentation'
import { readHostProjectOrder } from '../projects/host-project-orders'
import { type DeviceListOutcome, isDeviceOfflineError, readDeviceLists } from './device-lists'
import { diffHomeDeviceSyncScope, HomeDeviceSyncLimiter, resolveHomeDeviceSyncIds } from './device-sync-limiter'
import { scheduleHomeListSnapshotPersist } from './home-list-snapshot'
import type { HomeDeviceSyncStatus } from './home-sync-state'
import type { HomeSyncerOptions } from './home-syncer'
import { createHomeListFreshness } from './list-freshness'
import { createScheduleIndexDeferRegistry, deferScheduleIndexHydration } from './schedule-index-deferral'

const TOPIC_OWNER = 'home'

/** A computer that the home follows; another record when it left and came back. */
interface Target {
  readonly deviceId: string
  name: string
  /**
   * Set from the moment a read is asked for, so it also covers the wait for a place in the
   * limiter.
   */
  running: Promise<void> | null
  /** Something changed while it was read: once more. */
  again: boolean
  /**
   * Stays through later attempts until a read succeeds, so a failure does not vanish just because
   * the computer is being read again.
   */
  failure: HomeDeviceSyncError | null
  readonly stopReseeds: () => void
  /** After a failure that passes, the computer is read again without anybody asking. */
  readonly recovery: ReturnType<typeof createRemoteReadRecovery>
  /** The last change of the computer's schedules that was followed. */
  scheduleVersion: number
  /** The last time that the computer went away. */
  mirrorMark?: number
}
const scheduleVersionOf = (deviceId: string) => remoteScheduleEventStore.getSnapshot(deviceId).sessionIndexVersion

/** The reads of the single computers: one at a time for each, few at once for all. */
export class DeviceSyncs {
  readonly freshness = createHomeListFreshness()
  private readonly options: HomeSyncerOptions
  /**
   * A function, because the filter may change between two reads and each read needs the present
   * one.
   */
  private readonly status: () => HomeStatusFilter
  private readonly noteOffline: (deviceId: string) => void
  /**
   * Shared by list reads and schedule loads, so both count towards the same limit.
   */
  private readonly limiter = new HomeDeviceSyncLimiter()
  /**
   * The options are not yet assigned when this field is set up; the clock is looked up inside the
   * callback, once something is deferred.
   */
  private readonly deferrals = createScheduleIndexDeferRegistry((read, delayMs) =>
    deferScheduleIndexHydration(read, delayMs, this.options.clock),
  )
  /**
   * The identity of a record matters, not just its key: replacing it cuts off whatever still works
   * with the old one.
   */
  private readonly targets = new Map<string, Target>()
  private readonly stopWatching = remoteScheduleEventStore.subscribe(() => this.followSchedules())
  private disposed = false

  constructor(options: HomeSyncerOptions, status: () => HomeStatusFilter, noteOffline: (deviceId: string) => void) {
    this.options = options
    this.status = status
    this.noteOffline = noteOffline
  }

  deviceIds = (): string[] => [...this.targets.keys()]

  setDevices(devices: readonly { canOpen: boolean; deviceId: string; name: string }[], scoped: string | null): void {
    const names = new Map(devices.map(({ deviceId, name }) => [deviceId, name]))
    const next = resolveHomeDeviceSyncIds(devices, scoped)
    const { acquire, release } = diffHomeDeviceSyncScope(new Set(this.targets.keys()), next)
    for (const deviceId of release) this.release(deviceId)
    // The failures and running reads of the released computers must leave the summary, even if
    // nothing else is read now.
    if (release.length > 0) this.publish()
    for (const target of this.targets.values()) target.name = names.get(target.deviceId) ?? target.name
    for (const deviceId of acquire) {
      // A read under way may have begun before the reason for the reseed, so joining it is not
      // enough and another must follow.
      const stopReseeds = this.options.store.registerReseedHandler(
        deviceId,
        () => void this.syncHomeDevice(deviceId, { trailingIfInFlight: true }),
      )
      const recovery = createRemoteReadRecovery(
        () => void this.syncHomeDevice(deviceId),
        () => this.targets.has(deviceId),
        this.options.clock,
      )
      const name = names.get(deviceId) ?? deviceId
      const scheduleVersion = scheduleVersionOf(deviceId)
      const idle = { running: null, again: false, failure: null }
      this.targets.set(deviceId, { deviceId, name, ...idle, stopReseeds, recovery, scheduleVersion })
      void this.syncHomeDevice(deviceId)
    }
  }

  syncAll(): void {
    for (const deviceId of this.targets.keys()) void this.syncHomeDevice(deviceId)
  }
  /**
   * Waits for the reads under way at the time of the call; one that starts behind them is not
   * included.
   */
  async settled(): Promise<void> {
    await Promise.all([...this.targets.values()].map(({ running }) => running))
  }

  /** Joins a read under way; `trailingIfInFlight` asks for another behind it. Never fails: what went wrong stands in the state. */
  syncHomeDevice(deviceId: string, { trailingIfInFlight = false } = {}): Promise<void> {
    const target = this.targets.get(deviceId)
    if (!target) return Promise.resolve()
    if (target.running) {
      target.again ||= trailingIfInFlight
      return target.running
    }
    // Shown before the limiter is asked, so a computer that waits its turn counts as syncing too.
    this.show(target, 'syncing')
    target.running = this.limiter
      .run(() => this.runHomeDeviceSync(target), 'foreground')
      .finally(() => {
        // Must come before the next call: syncHomeDevice would otherwise join the run that has
        // just ended instead of starting another.
        target.running = null
        const runsAgain = target.again && this.isCurrent(target)
        target.again = false
        if (runsAgain) void this.syncHomeDevice(deviceId)
        else this.publish()
      })
    return target.running
  }

  /** Another kind of list is wanted: answers of the last kind come too late. */
  restart(): void {
    this.freshness.invalidateAll()
    for (const [deviceId, target] of this.targets) {
      // The copy keeps the name, the failure, the reseed handler and the recovery. Runs under way
      // hold the old record, so isCurrent fails for them and their answers are dropped; with
      // running null, syncAll starts afresh at once.
      this.targets.set(deviceId, { ...target, running: null, again: false })
    }
    this.syncAll()
  }
  dispose(): void {
    // Set first, because runs that end later still reach publish.
    this.disposed = true
    this.stopWatching()
    this.deferrals.cancelAll()
    for (const deviceId of this.deviceIds()) this.release(deviceId)
  }

  private isCurrent = (target: Target): boolean => this.targets.get(target.deviceId) === target

  private release(deviceId: string): void {
    const target = this.targets.get(deviceId)
    target?.stopReseeds()
    target?.recovery.dispose()
    this.targets.delete(deviceId)
    // Nobody waits for this, and a computer that cannot be reached may refuse it; the catch keeps
    // that from becoming an unhandled rejection.
    void this.options.link.unsubscribe(TOPIC_OWNER, deviceId, [SESSIONS_TOPIC]).catch(() => undefined)
  }

  private async runHomeDeviceSync(target: Target): Promise<void> {
    const { deviceId, name: deviceName } = target
    const { link, store } = this.options
    const isCurrent = () => this.isCurrent(target)
    // The record may have been replaced or released while the job stood in the queue.
    if (!isCurrent()) return
    // Taken before the first request, so that it stands for the time before the read and not for
    // its end.
    const token = this.freshness.capture(deviceId)
    try {
      await withTransientRemoteRetry(async () => {
        // Checked on each attempt, so a retry does not open the link to a computer that has left.
        if (!isCurrent()) return
        await link.openLink(deviceId)
        // Comes before the lists are read: a change made after the read is then announced instead
        // of being missed.
        await link.subscribe(TOPIC_OWNER, deviceId, [SESSIONS_TOPIC])
      })
      if (!isCurrent()) return
      const status = this.status()
      const outcome = await readDeviceLists({ link, store, deviceId, deviceName, status, isCurrent })
      if (isCurrent()) this.apply(target, outcome, token)
    } catch (error) {
      // An error of a replaced record must not mark its successor as failed.
      if (!isCurrent()) return
      this.freshness.invalidate(deviceId)
      target.failure = { deviceId, deviceName, error: formatRemoteError(error) }
      this.show(target, 'failed')
      target.recovery.failed(error)
      if (isDeviceOfflineError(error)) this.noteOffline(deviceId)
    }
  }

  private apply(target: Target, outcome: DeviceListOutcome, token: ReturnType<typeof this.freshness.capture>): void {
    if (outcome === 'superseded') return
    if (outcome === 'outdated') {
      // The run is still under way here; its finally handler sees the mark and starts the next
      // read.
      target.again = true
      return
    }
    target.failure = null
    target.recovery.succeeded()
    restoreDeviceMirrors(target.deviceId)
    this.freshness.markFresh(target.deviceId, token, outcome.boundedListEpoch)
    this.loadScheduleIndexSoon(target, outcome.sessionIds)
    void readHostProjectOrder(this.options.link.invoke, target.deviceId, () => this.isCurrent(target))
    this.show(target, 'idle')
    scheduleHomeListSnapshotPersist(this.options.userId, this.options.store.getSessions)
  }

  private followSchedules(): void {
    const { state, store } = this.options
    const sessionIdsOf = (deviceId: string) =>
      store.getSessions().flatMap(({ id, deviceLinkDeviceId }) => (deviceLinkDeviceId === deviceId ? [id] : []))
    for (const target of this.targets.values()) {
      const { deviceId } = target
      const mark = remoteScheduleEventStore.getMirrorInvalidationSnapshot().get(deviceId)
      const version = scheduleVersionOf(deviceId)
      // Example: with version 4 followed, version 5 loads the index once, and the next notice with
      // 5 does nothing. A new mark takes precedence and loads nothing; the next list read that
      // succeeds does.
      if (mark !== undefined && mark !== target.mirrorMark) {
        // Nobody knows whether its automations still run.
        state.set((current) => {
          const known = current.scheduleIndex
          const scheduleIndex = invalidateRunningSessionScheduleEntries(known, sessionIdsOf(deviceId))
          return scheduleIndex === known ? current : { ...current, scheduleIndex }
        })
      } else if (version > target.scheduleVersion) this.loadScheduleIndexSoon(target, sessionIdsOf(deviceId))
      Object.assign(target, { mirrorMark: mark, scheduleVersion: version })
    }
  }

  /** Automations decorate the rows; they wait until the lists themselves are there. */
  private loadScheduleIndexSoon(target: Target, sessionIds: readonly string[]): void {
    this.deferrals.schedule(target.deviceId, () => void this.loadHomeScheduleIndex(target, sessionIds))
  }

  private async loadHomeScheduleIndex(target: Target, sessionIds: readonly string[]): Promise<void> {
    const { deviceId } = target
    const { link, state } = this.options
    const isCurrent = () => this.isCurrent(target)
    // Compared again after the load: if the schedules were invalidated meanwhile, the answer is
    // already old and is thrown away.
    const version = getScheduleIndexInvalidationVersion(deviceId)
    try {
      // Without a priority the job is a background one, so waiting list reads get the free places
      // first.
      const index = await this.limiter.run(() => loadDeviceSessionScheduleIndex(deviceId, link.invoke, isCurrent))
      if (!isCurrent() || getScheduleIndexInvalidationVersion(deviceId) !== version) return
      state.set((current) => {
        const scheduleIndex = replaceSessionScheduleIndexEntries(current.scheduleIndex, sessionIds, index)
        return scheduleIndex === current.scheduleIndex ? current : { ...current, scheduleIndex }
      })
    } catch {
      // What was known of them stays.
    }
  }

  /**
   * Sets syncing even for 'idle' and 'failed', since the run has not ended at that point; publish
   * puts in the true value afterwards. The map is copied, so earlier states keep theirs.
   */
  private show(target: Target, status: HomeDeviceSyncStatus): void {
    this.options.state.set((current) => {
      const deviceStatuses = new Map(current.deviceStatuses).set(target.deviceId, status)
      return { ...current, deviceStatuses, syncing: true }
    })
  }

  private publish(): void {
    // The state may be another account's by now.
    if (this.disposed) return
    const targets = [...this.targets.values()]
    const failures = targets.flatMap(({ failure }) => failure ?? [])
    const syncing = targets.some(({ running }) => running)
    this.options.state.set((current) => {
      // These reads report a list of failures or null. A failure that is text did not come from
      // here, so it is left standing.
      const failure = typeof current.failure === 'string' ? current.failure : failures.length > 0 ? failures : null
      return { ...current, syncing, failure }
    })
  }
}
