/*
 * Builds a lookup from session id to what automations do there: which one to name, unread runs,
 * the latest standing failure and whether something is running. A first pass enters sessions that
 * automations are bound to, a second folds in the runs one by one through withRun, and a last one
 * decides whether everything behind a session has stopped. That last pass needs the bindings
 * gathered by the first two. Input records are not modified.
 */
import { readName } from '@/lib/read-record'
import {
  activeScheduleFailures,
  classifyScheduleFailure,
  compareFailedScheduleRuns,
  type FiredRun,
  isUnreadFailedScheduleRun,
  isUnreadScheduleRun,
  type ScheduleFailureKind,
  type ScheduleMissingPlugin,
  scheduleRunMissingPlugin,
} from './schedule-failures'
import { type ScheduleRecord, type ScheduleRunRecord, type ScheduleStatus, toMillis } from './schedule-records'

export interface FailedScheduleRunRef extends FiredRun {
  scheduleId: string
  failureKind: ScheduleFailureKind
  errorMsg?: string
  missingPlugin?: ScheduleMissingPlugin
}

/** What automations do to one session. */
export interface SessionScheduleInfo {
  /**
   * This and the next three members describe one automation, the one with the latest run in the
   * session, or the first one bound to it while there is no run.
   */
  scheduleId: string
  scheduleName: string
  scheduleStatus?: ScheduleStatus
  nextFireAt?: number
  allSchedulesStopped: boolean
  /**
   * In the order the runs were folded in, with unreadCount as its length.
   */
  unreadRunIds: string[]
  unreadCount: number
  latestFailedRun?: FailedScheduleRunRef
  hasUnreadFailedRun: boolean
  running: boolean
  latestRunAt: number
}
/** By session id. */
export type SessionScheduleIndex = ReadonlyMap<string, SessionScheduleInfo>

export function buildSessionScheduleIndex(
  schedules: readonly ScheduleRecord[],
  runsBySchedule: ReadonlyMap<string, readonly ScheduleRunRecord[]>,
): SessionScheduleIndex {
  const byId = new Map(schedules.map((schedule) => [schedule.id, schedule]))
  // Worked out once over the runs of all automations together, then asked by run id for each run.
  const failures = activeScheduleFailures([...runsBySchedule.values()].flat())
  const index = new Map<string, SessionScheduleInfo>()
  // A set for each session, so an automation that is both bound to it and has many runs there is
  // counted once.
  const boundSchedules = new Map<string, Set<string>>()
  const bind = (sessionId: string, scheduleId: string) =>
    boundSchedules.set(sessionId, (boundSchedules.get(sessionId) ?? new Set()).add(scheduleId))

  for (const schedule of schedules) {
    const sessionId = readName(schedule.targetSessionId)
    if (!sessionId) continue
    bind(sessionId, schedule.id)
    // A session with a bound automation gets an entry even before any run. When several are bound
    // to it, the first listed gives its name.
    if (!index.has(sessionId)) index.set(sessionId, { ...NOTHING_YET, ...attribution(schedule.id, schedule) })
  }
  for (const [scheduleId, runs] of runsBySchedule) {
    // May be undefined when runs are held for an automation that is not in the list; its id then
    // serves as its name.
    const schedule = byId.get(scheduleId)
    const target = readName(schedule?.targetSessionId)
    for (const run of runs) {
      const sessionId = readName(run.sessionId)
      // When an automation is bound to a session, its runs in other sessions are ignored, so those
      // sessions no longer mention it.
      if (!sessionId || (target && target !== sessionId)) continue
      bind(sessionId, scheduleId)
      const info = withRun(index.get(sessionId), run, failures.has(run.id), attribution(scheduleId, schedule))
      index.set(sessionId, info)
    }
  }
  for (const [sessionId, info] of index) {
    // An automation missing from the list yields undefined here, which counts as not stopped. One
    // unknown automation is enough to keep allSchedulesStopped false.
    const statuses = [...(boundSchedules.get(sessionId) ?? [])].map((id) => byId.get(id)?.status)
    // Writing in place is fine, since each entry is an object made during this call. The length
    // test matters because every is true for an empty list.
    info.allSchedulesStopped =
      statuses.length > 0 && statuses.every((status) => status === 'paused' || status === 'expired')
  }
  return index
}

/** Of an automation that has not run in a session. */
export const NOTHING_YET = {
  allSchedulesStopped: false,
  unreadRunIds: [],
  unreadCount: 0,
  hasUnreadFailedRun: false,
  running: false,
  latestRunAt: 0,
}

type Attribution = Pick<SessionScheduleInfo, 'scheduleId' | 'scheduleName' | 'scheduleStatus' | 'nextFireAt'>

/**
 * All four members are written even when undefined, so that assigning a newer source clears an
 * older automation's status or next time.
 */
function attribution(scheduleId: string, schedule: ScheduleRecord | undefined): Attribution {
  const nextFireAt = toMillis(schedule?.nextFireAt)
  return {
    scheduleId,
    scheduleName: schedule?.name || scheduleId,
    scheduleStatus: schedule?.status,
    nextFireAt: nextFireAt > 0 ? nextFireAt : undefined,
  }
}

function withRun(
  known: SessionScheduleInfo | undefined,
  run: ScheduleRunRecord,
  isFailure: boolean,
  source: Attribution,
): SessionScheduleInfo {
  const firedAt = toMillis(run.firedAt)
  // A shallow copy: unreadRunIds may still be the array held by NOTHING_YET, which new sessions
  // share. It is therefore replaced below, never pushed to, or one session's ids would appear in
  // others.
  const info = { ...(known ?? { ...NOTHING_YET, ...source }) }
  const isUnreadFailure = isFailure && isUnreadFailedScheduleRun(run)
  // Unread successes count, and so do unread failures that still stand. A failure made good later
  // adds nothing.
  if (isUnreadFailure || (run.status === 'success' && isUnreadScheduleRun(run))) {
    info.unreadRunIds = [...info.unreadRunIds, run.id]
    info.unreadCount = info.unreadRunIds.length
  }
  const failedRun = { runId: run.id, firedAt }
  // A negative comparison means the known failure sorts before this one, so the result does not
  // hang on the order of the runs. Read failures compete here too.
  if (isFailure && (!info.latestFailedRun || compareFailedScheduleRuns(info.latestFailedRun, failedRun) < 0)) {
    info.latestFailedRun = { ...failedRun, scheduleId: run.scheduleId, ...failureDetails(run) }
  }
  info.hasUnreadFailedRun ||= isUnreadFailure
  info.running ||= run.status === 'running'
  // The automation with the latest run gives the entry its name. On equal times the one folded in
  // later wins; a run without a time takes over only while no timed run is known.
  if (firedAt >= info.latestRunAt) Object.assign(info, source)
  info.latestRunAt = Math.max(info.latestRunAt, firedAt)
  return info
}

function failureDetails(run: ScheduleRunRecord): Omit<FailedScheduleRunRef, 'runId' | 'firedAt' | 'scheduleId'> {
  const failureKind = classifyScheduleFailure(run)
  // Runs that count as failures under another status carry only the kind; error text and missing
  // plugin are read for 'failed' alone.
  if (run.status !== 'failed') return { failureKind }
  const errorMsg = readName(run.errorMsg)
  const missingPlugin = scheduleRunMissingPlugin(run)
  return { failureKind, ...(errorMsg && { errorMsg }), ...(missingPlugin && { missingPlugin }) }
}
