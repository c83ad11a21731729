/*
 * Decides which failed runs still matter, what kind of failure each was and which text describes
 * it. Finding the active failures takes two passes over the runs: the first notes the latest
 * success and the latest passed check of each schedule, the second drops failures that one of
 * these outdates. The order of the list does not matter, since runs are compared by time and id.
 */
import { asRecord, readName } from '@/lib/read-record'
import { type ScheduleRunRecord, toMillis } from './schedule-records'

/** The agent's work failed, the check before it refused, or that check met a rate limit. */
export type ScheduleFailureKind = 'execution' | 'precheck' | 'rate-limit'

export interface ScheduleMissingPlugin {
  wispId: string
  namespace?: string
  pluginId?: string
  name?: string
  /** Installed, but switched off. */
  installed?: true
}

export interface FiredRun {
  runId: string
  firedAt: number
}

const firedRun = (run: ScheduleRunRecord): FiredRun => ({ runId: run.id, firedAt: toMillis(run.firedAt) })

/** Earlier first. */
export function compareFailedScheduleRuns(a: FiredRun, b: FiredRun): number {
  // Runs fired in the same millisecond are ordered by id, so the result does not depend on their
  // order in the list.
  return a.firedAt - b.firedAt || (a.runId < b.runId ? -1 : a.runId > b.runId ? 1 : 0)
}

export const isFailedScheduleRun = (run: ScheduleRunRecord): boolean =>
  run.status === 'failed' || run.status === 'interrupted'

/**
 * Successes count as unread too; runs that are still going or were skipped do not.
 */
export const isUnreadScheduleRun = (run: ScheduleRunRecord): boolean =>
  !run.readAt && (run.status === 'success' || isFailedScheduleRun(run))

export const isUnreadFailedScheduleRun = (run: ScheduleRunRecord): boolean => !run.readAt && isFailedScheduleRun(run)

/**
 * Takes the most direct evidence first: a recorded kind, then the result of the check, then the
 * wording of the error. A run with none of these counts as 'execution'.
 */
export function classifyScheduleFailure(run: ScheduleRunRecord): ScheduleFailureKind {
  const known = readName(run.failureKind)
  if (known) return known as ScheduleFailureKind
  const check = asRecord(run.preRunHookResult)
  // A check that blocked the run is told apart by its error output alone, in upper or lower case:
  // "Rate Limit reached" gives 'rate-limit'.
  if (check?.decision === 'block') return /rate limit/i.test(String(check.stderr ?? '')) ? 'rate-limit' : 'precheck'
  return readName(run.errorMsg)?.startsWith('pre-run hook') ? 'precheck' : 'execution'
}

/** Ids of the failures that nothing later made good. A failed check is made good by a later one that passed. */
export function activeScheduleFailures(runs: readonly ScheduleRunRecord[]): Set<string> {
  const latestSuccess = new Map<string, FiredRun>()
  const latestPassedCheck = new Map<string, FiredRun>()
  const note = (latest: Map<string, FiredRun>, run: ScheduleRunRecord) => {
    const known = latest.get(run.scheduleId)
    // Replaces the noted run only with a later one, so the latest remains whatever order the runs
    // come in.
    if (!known || compareFailedScheduleRuns(known, firedRun(run)) < 0) latest.set(run.scheduleId, firedRun(run))
  }
  for (const run of runs) {
    const hasPassedCheck = asRecord(run.preRunHookResult)?.checkSucceeded === true
    if (run.status === 'success') note(latestSuccess, run)
    // A run can pass its check and still fail in its work. If the check fails at 100 and a run at
    // 200 passes it but fails afterwards, the failure at 100 is settled and the one at 200 stands.
    if (hasPassedCheck && ['success', 'failed', 'skipped'].includes(run.status)) note(latestPassedCheck, run)
  }
  const isMadeGood = (latest: Map<string, FiredRun>, run: ScheduleRunRecord) => {
    const later = latest.get(run.scheduleId)
    // Strictly later: a success at 100 does not settle a failure at 200, and a failed run that
    // passed its own check cannot settle itself.
    return !!later && compareFailedScheduleRuns(later, firedRun(run)) > 0
  }
  // An execution failure needs a later success, or its own failureRecovered mark; a passed check
  // says nothing about the work.
  const standing = runs.filter(
    (run) =>
      isFailedScheduleRun(run) &&
      run.failureRecovered !== true &&
      !isMadeGood(latestSuccess, run) &&
      (classifyScheduleFailure(run) === 'execution' || !isMadeGood(latestPassedCheck, run)),
  )
  return new Set(standing.map((run) => run.id))
}

export function scheduleRunMissingPlugin(run: ScheduleRunRecord): ScheduleMissingPlugin | undefined {
  // The run's own record comes first, and the one in the check's result is used only when that is
  // null or undefined. Without a wispId there is no result at all.
  const plugin = asRecord(run.missingPlugin ?? asRecord(run.preRunHookResult)?.missingPlugin)
  const wispId = readName(plugin?.wispId)
  if (!plugin || !wispId) return undefined
  const missing: ScheduleMissingPlugin = { wispId }
  // Members without a readable name are left out, so callers can test for their presence.
  for (const member of ['namespace', 'pluginId', 'name'] as const) {
    const text = readName(plugin[member])
    if (text) missing[member] = text
  }
  if (plugin.installed === true) missing.installed = true
  return missing
}

/** Which text tells of a failed run. */
export function scheduleFailureMessageKey(run: {
  failureKind: ScheduleFailureKind
  missingPlugin?: Pick<ScheduleMissingPlugin, 'name' | 'installed'>
}): string {
  // The plugin matters only for 'precheck'. One that is installed and named gives
  // 'pluginDisabled'; one that is neither gives 'pluginMissingUnnamed'.
  if (run.failureKind === 'rate-limit') return 'rateLimited'
  if (run.failureKind !== 'precheck') return 'text'
  if (!run.missingPlugin) return 'precheck'
  const { name, installed } = run.missingPlugin
  return `plugin${installed ? 'Disabled' : 'Missing'}${name ? '' : 'Unnamed'}`
}
