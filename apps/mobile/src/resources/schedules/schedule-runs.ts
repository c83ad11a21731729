/*
 * Orders automations and runs for display and counts what is running or unread. Unread rests on
 * two tests, the flag check from the failures module and a start time that has already come, and
 * the counts further leave out failures that no longer stand. The functions return new arrays or
 * numbers and leave their input as it was.
 */
import { activeScheduleFailures, isUnreadScheduleRun } from './schedule-failures'
import { type ScheduleRecord, type ScheduleRunRecord, toMillis } from './schedule-records'

export interface AutomationOverview {
  activeCount: number
  pausedCount: number
  totalCount: number
  runningRunCount: number
  unreadRunCount: number
}

/**
 * Only paused ones sink; expired automations are ranked together with active ones and placed by
 * their times.
 */
const rankOf = ({ status }: ScheduleRecord) => (status === 'paused' ? 1 : 0)
/**
 * A run without a time, or with one still in the future, has not fired.
 */
const isFired = (run: ScheduleRunRecord, now: number) => {
  const firedAt = toMillis(run.firedAt)
  return firedAt !== 0 && firedAt <= now
}

/** Paused ones last; before them, what ran last comes first. */
export const sortSchedulesForMobile = (schedules: readonly ScheduleRecord[]): ScheduleRecord[] =>
  schedules.toSorted(
    (a, b) =>
      rankOf(a) - rankOf(b) ||
      toMillis(b.lastFiredAt) - toMillis(a.lastFiredAt) ||
      toMillis(b.updatedAt) - toMillis(a.updatedAt),
  )

/** Newest first. Of the runs in one task only the newest has a row. */
export function displayRunsForMobile(runs: readonly ScheduleRunRecord[]): ScheduleRunRecord[] {
  const seen = new Set<unknown>()
  // Sorting must come before filtering, since the filter keeps the first run it meets of each
  // session. Set.add returns the set, which is truthy, so one expression both records the session
  // and keeps the row. Runs without a session are all kept.
  return runs
    .toSorted((a, b) => toMillis(b.firedAt) - toMillis(a.firedAt))
    .filter(({ sessionId }) => !sessionId || (!seen.has(sessionId) && seen.add(sessionId)))
}

export const isUnreadRunAt = (run: ScheduleRunRecord, now = Date.now()): boolean =>
  isUnreadScheduleRun(run) && isFired(run, now)

/** Failures that something later made good are nobody's news any more. */
export function countUnreadRuns(runs: readonly ScheduleRunRecord[], now = Date.now()): number {
  // Judged over the list passed in, so a list cut short beforehand could alter which failures
  // still stand.
  const standing = activeScheduleFailures(runs)
  // An unread success counts as it is; a run with another status counts only while its id is among
  // the standing failures.
  return runs.filter((run) => isUnreadRunAt(run, now) && (run.status === 'success' || standing.has(run.id))).length
}

export function summarizeAutomationOverview(
  schedules: readonly ScheduleRecord[],
  runsOf: ReadonlyMap<string, readonly ScheduleRunRecord[]>,
  now = Date.now(),
): AutomationOverview {
  // An automation whose runs are not in the map counts as having none, and runs of automations
  // outside the list are ignored.
  const runs = schedules.map(({ id }) => runsOf.get(id) ?? [])
  // Adds up one automation at a time, so countUnreadRuns weighs failures within a single
  // automation's runs.
  const sum = (count: (of: readonly ScheduleRunRecord[]) => number) => runs.reduce((all, of) => all + count(of), 0)
  // Expired automations appear in the total alone, so active and paused need not add up to it.
  return {
    activeCount: schedules.filter(({ status }) => status === 'active').length,
    pausedCount: schedules.filter(({ status }) => status === 'paused').length,
    totalCount: schedules.length,
    runningRunCount: sum((of) => of.filter(({ status }) => status === 'running').length),
    unreadRunCount: sum((of) => countUnreadRuns(of, now)),
  }
}

/** How the task's screen stands: whatever it says of itself comes before the news of an old failure. */
interface TaskState {
  latestFailedRun: unknown
  readOnly?: unknown
  tailError?: unknown
  interrupted?: unknown
  continuationPending?: unknown
  error?: unknown
  credentialWait?: unknown
  streaming?: unknown
  running?: unknown
}

/**
 * Everything in the state except latestFailedRun can silence the notice, as the rest pattern
 * collects it. A member added to TaskState therefore does so too, without a change here.
 */
export const shouldShowFailedScheduleNotice = ({ latestFailedRun, ...louder }: TaskState): boolean =>
  !!latestFailedRun && !Object.values(louder).some(Boolean)
