/*
 * Keeps one schedule index load per computer, so that callers asking at about the same time share
 * a read and its result or failure for a while. Three maps keyed by device work together: the last
 * load, a version that moves with each invalidation, and the session ids found by the last
 * remembered load. Events and link changes invalidate through these maps, and a pending load is
 * marked rather than removed, so those who joined it read again. The session ids answer whether a
 * session can have runs, but only while their version is the current one. Clearing everything also
 * moves an epoch, which stops loads begun earlier from writing their session ids back.
 */
import { withTransientRemoteRetry } from '@/device-link/provider/transient-retry'
import { unresponsiveDevicesStore } from '@/device-link/provider/unresponsive-devices'
import { errorCode, errorMessage } from '@/lib/coded-error'
import { loadSessionScheduleIndex, type ScheduleIndexTransport } from './schedule-index-load'
import type { SessionScheduleIndex } from './session-schedule-index'

export const SCHEDULE_INDEX_THROTTLE_TTL_MS = 30_000
export const SCHEDULE_INDEX_FAILURE_TTL_MS = 30_000

/**
 * Decides what ends a remembered failure before its time: 'unresponsive' ends when the device
 * loses its mark, 'offline' when the device is reported reachable, 'transient' when the link
 * recovers. 'other' has no such shortcut, though a plain invalidation drops any of them.
 */
type Failure = 'unresponsive' | 'transient' | 'offline' | 'other'
/** The last load of a computer; several screens ask for the same picture at about the same time. */
interface Load {
  result: Promise<SessionScheduleIndex>
  pending: boolean
  /** Something changed while it ran: its result serves whoever started it and nobody else. */
  invalidated: boolean
  /**
   * Holds the start time until the load settles; the reuse period counts from settling, so a slow
   * read does not use it up.
   */
  settledAt: number
  failure: Failure | null
}

const loads = new Map<string, Load>()
/** Moves with every change; a screen drops a result that was begun under an older one. */
const versions = new Map<string, number>()
/**
 * The ids are proof of absence only while `version` equals the device's current version.
 */
const memberships = new Map<string, { sessionIds: Set<string>; version: number }>()
/**
 * Clearing sets versions back to 0, so a load begun before could carry a version that looks
 * current again; the epoch tells them apart.
 */
let cacheEpoch = 0

export interface ThrottleOptions {
  now?: () => number
  ttlMs?: number
  failureTtlMs?: number
  force?: boolean
}

export async function loadSessionScheduleIndexThrottled(
  deviceId: string,
  load: () => Promise<SessionScheduleIndex>,
  options: ThrottleOptions = {},
): Promise<SessionScheduleIndex> {
  const { now = Date.now, force = false } = options
  const known = loads.get(deviceId)
  if (known?.pending) {
    // Forcing during a pending load starts no parallel read. It marks the running one, so this
    // caller and others who joined wait for it and then load anew.
    known.invalidated ||= force
    // Waits without throwing, because the failure of an invalidated load must lead to a new read
    // and not to an error here.
    const outcome = await Promise.allSettled([known.result])
    // The first joiner to wake starts the new load and the rest find it pending. If `force` were
    // passed on, they would invalidate that one too.
    if (known.invalidated) return loadSessionScheduleIndexThrottled(deviceId, load, { ...options, force: false })
    if (outcome[0].status === 'rejected') throw outcome[0].reason
    return outcome[0].value
  }
  if (known && !force && isReusable(deviceId, known, now(), options)) return known.result

  // Refers to `entry` before its declaration, which works because promise callbacks run only after
  // the lines below have finished.
  const settle = (failure: Failure | null) => {
    entry.pending = false
    entry.settledAt = now()
    entry.failure = failure
    // Must happen before the result reaches the joiners, or they would find the outdated entry
    // again. The identity check spares a newer entry put there after the cache was cleared.
    if (entry.invalidated && loads.get(deviceId) === entry) loads.delete(deviceId)
  }
  const result = load().then(
    (index) => {
      settle(null)
      return index
    },
    (error) => {
      settle(classifyFailure(deviceId, error))
      throw error
    },
  )
  const entry: Load = { result, pending: true, invalidated: false, settledAt: now(), failure: null }
  loads.set(deviceId, entry)
  return result
}

function isReusable(deviceId: string, load: Load, now: number, options: ThrottleOptions): boolean {
  const { ttlMs = SCHEDULE_INDEX_THROTTLE_TTL_MS, failureTtlMs = SCHEDULE_INDEX_FAILURE_TTL_MS } = options
  // With a failure settled at 0 and the default limit, callers get the same error up to 29_999 ms,
  // but an 'unresponsive' one ends at once when the store no longer lists the device.
  if (load.failure === 'unresponsive' && !unresponsiveDevicesStore.has(deviceId)) return false
  return now - load.settledAt < (load.failure ? failureTtlMs : ttlMs)
}

/**
 * The order matters: a DEVICE_OFFLINE error from a device marked unresponsive counts as
 * 'unresponsive', not 'offline'.
 */
function classifyFailure(deviceId: string, error: unknown): Failure {
  // A code may also stand only within the message text, so both places are searched.
  const names = (code: string) => errorCode(error) === code || errorMessage(error).includes(code)
  if (names('DEVICE_UNRESPONSIVE') || unresponsiveDevicesStore.has(deviceId)) return 'unresponsive'
  if (['NOT_CONNECTED', 'LINK_NOT_OPEN', 'BACKPRESSURE'].some(names)) return 'transient'
  return names('DEVICE_OFFLINE') ? 'offline' : 'other'
}

/** The load that screens use: shared, retried, and remembered for `sessionMayHaveScheduleRuns`. */
export function loadSharedSessionScheduleIndex(
  deviceId: string,
  transport: ScheduleIndexTransport,
  canStart: () => boolean = () => true,
): Promise<SessionScheduleIndex> {
  const inactive = () => new Error('Schedule index consumer inactive')
  const attempt = async () => {
    if (!canStart()) {
      // The load may be shared, and this caller's loss of interest is no answer for the others.
      // Marking it makes them load again with their own `load`.
      invalidateScheduleIndexForDevice(deviceId)
      throw inactive()
    }
    const isDeviceUnresponsive = () => unresponsiveDevicesStore.has(deviceId)
    return loadSessionScheduleIndex(transport, { throwOnTransientRunListError: true, isDeviceUnresponsive })
  }
  return loadSessionScheduleIndexThrottled(deviceId, () => {
    // Throwing here, before a promise exists, means that no entry is stored and the refusal is not
    // remembered.
    if (!canStart()) throw inactive()
    // Taken before the read: a change that comes during it leaves the ids with an older version,
    // and they then prove nothing.
    const version = getScheduleIndexInvalidationVersion(deviceId)
    const epoch = cacheEpoch
    return withTransientRemoteRetry(attempt).then((index) => {
      if (cacheEpoch === epoch) memberships.set(deviceId, { sessionIds: new Set(index.keys()), version })
      return index
    })
  })
}

export const getScheduleIndexInvalidationVersion = (deviceId: string): number => versions.get(deviceId) ?? 0

export function invalidateScheduleIndexForDevice(deviceId: string): void {
  if (!deviceId) return
  const load = loads.get(deviceId)
  // A pending entry stays in the map, so that later callers wait for it instead of reading in
  // parallel.
  if (load?.pending) load.invalidated = true
  else loads.delete(deviceId)
  versions.set(deviceId, getScheduleIndexInvalidationVersion(deviceId) + 1)
}

/** After an outage everything may have changed, except where the host refused for a lasting reason. */
export function invalidateScheduleIndexesAfterLinkRecovery(deviceId?: string): void {
  for (const id of deviceId === undefined ? [...loads.keys()] : [deviceId]) {
    const load = loads.get(id)
    // Pending, successful and transiently failed loads are invalidated. Remembered 'offline' and
    // 'unresponsive' failures stay as well as 'other', since they have their own ways to end.
    if (load && (load.pending || !load.failure || load.failure === 'transient')) invalidateScheduleIndexForDevice(id)
  }
}

/** The computer answers again: a refusal from when it was offline must not stand for another half minute. */
export function invalidateOfflineScheduleIndexFailureFor(deviceId: string): void {
  if (loads.get(deviceId)?.failure === 'offline') loads.delete(deviceId)
}

export interface ScheduleIndexEvent {
  invalidate: boolean
  sessionId?: string | null
  scheduleListChanged?: boolean
}
export function noteScheduleEventInIndexCache(deviceId: string, event: ScheduleIndexEvent): void {
  if (!deviceId) return
  const membership = memberships.get(deviceId)
  // Has to be compared before the invalidation below moves the version, after which the ids would
  // look outdated every time.
  const wasCurrent = membership?.version === getScheduleIndexInvalidationVersion(deviceId)
  if (event.invalidate) invalidateScheduleIndexForDevice(deviceId)
  if (!membership) return
  // Ids that were already outdated may lack sessions from an earlier change, and a changed list
  // may bring in any session, so nothing is known until the next load.
  if (!wasCurrent || event.scheduleListChanged) {
    memberships.delete(deviceId)
    return
  }
  // Carries the ids over to the new version: with ids {s1} at version 3, an invalidating event for
  // s2 leaves {s1, s2} at version 4. An event that names no session carries them over unchanged.
  const sessionIds = new Set(membership.sessionIds)
  if (event.sessionId) sessionIds.add(event.sessionId)
  memberships.set(deviceId, { sessionIds, version: getScheduleIndexInvalidationVersion(deviceId) })
}

/** False only when it is known that no automation touches the session: then no read is worth it. */
export function sessionMayHaveScheduleRuns(deviceId: string, sessionId: string, source?: string | null): boolean {
  const membership = memberships.get(deviceId)
  // Without a membership the version is undefined and never equals a number, so the unknown case
  // also answers true.
  if (source === 'scheduler' || membership?.version !== getScheduleIndexInvalidationVersion(deviceId)) return true
  return membership.sessionIds.has(sessionId)
}

export function clearSessionScheduleIndexCache(): void {
  cacheEpoch++
  loads.clear()
  versions.clear()
  memberships.clear()
}
