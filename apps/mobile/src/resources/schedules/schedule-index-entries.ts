/*
 * Makes changed copies of a session schedule index without touching the map it was given. One
 * function merges freshly read sessions, the other turns off the running flag, and both hand back
 * the original map when there is nothing to change. Equality is judged by a chosen set of fields,
 * not by object identity, so a new read with equal content counts as no change.
 */
import type { SessionScheduleIndex, SessionScheduleInfo } from './session-schedule-index'

/** The index after some sessions were read again; the same map when that changed nothing, so that nobody draws again. */
export function replaceSessionScheduleIndexEntries(
  index: SessionScheduleIndex,
  sessionIds: readonly string[],
  next: SessionScheduleIndex,
): SessionScheduleIndex {
  // Only the named sessions are touched; one that is absent from `next` loses its entry.
  const merged = new Map(index)
  for (const sessionId of sessionIds) {
    const info = next.get(sessionId)
    if (info) merged.set(sessionId, info)
    else merged.delete(sessionId)
  }
  return isSameIndex(index, merged) ? index : merged
}

/**
 * Stops showing the named sessions as running without a new read; their other fields stay as they
 * were.
 */
export function invalidateRunningSessionScheduleEntries(
  index: SessionScheduleIndex,
  sessionIds: readonly string[],
): SessionScheduleIndex {
  const running = sessionIds.filter((sessionId) => index.get(sessionId)?.running)
  if (running.length === 0) return index
  const next = new Map(index)
  for (const sessionId of running)
    next.set(sessionId, { ...(index.get(sessionId) as SessionScheduleInfo), running: false })
  return next
}

function isSameIndex(a: SessionScheduleIndex, b: SessionScheduleIndex): boolean {
  // With equal sizes, finding each entry of `a` in `b` is enough, since `b` then has no room for
  // extra keys.
  if (a.size !== b.size) return false
  return [...a].every(([sessionId, info]) => {
    const other = b.get(sessionId)
    return info === other || (other !== undefined && shownContent(info) === shownContent(other))
  })
}

/**
 * A field left out of this list can change without a new map being returned, so a new field that
 * matters on screen has to be added here. In the array JSON writes undefined as null, so those two
 * compare equal.
 */
function shownContent(info: SessionScheduleInfo): string {
  const { latestFailedRun: failed } = info
  return JSON.stringify([
    info.scheduleId,
    info.scheduleName,
    info.scheduleStatus,
    info.nextFireAt,
    info.allSchedulesStopped,
    info.unreadRunIds,
    info.unreadCount,
    info.hasUnreadFailedRun ?? false,
    failed && [failed.runId, failed.firedAt, failed.scheduleId, failed.failureKind, failed.errorMsg],
    info.running,
    info.latestRunAt,
  ])
}
