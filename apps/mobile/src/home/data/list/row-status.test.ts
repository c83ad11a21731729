/*
 * Pins down which mark a task row shows, which run speaks for an automation group and what its
 * preview line says. The item helper builds tasks from a fixed clock with a quiet schedule, and
 * each case overrides just what it is about. The expected values therefore show which signal wins
 * when several are present.
 */
import { expect, test } from 'vitest'
import type { SessionScheduleInfo } from '@/resources/schedules/session-schedule-index'
import type { RemoteSession } from '@/sessions/store/remote-session'
import { groupAutomationListItems } from '../tasks/automation-groups'
import { type RemoteSessionListItem, toRemoteSessionListItem } from '../tasks/session-list-item'
import { automationGroupPreview, resolveMobileCollapsedGroupStatus, resolveMobileSessionRowStatus } from './row-status'

/**
 * A fixed moment keeps the relative times, such as "imminent", independent of when the tests run.
 */
const NOW = Date.parse('2026-03-01T12:00:00.000Z')
const NO_RUNS: SessionScheduleInfo = {
  ...{ scheduleId: 's', scheduleName: 'Nightly', scheduleStatus: 'active', allSchedulesStopped: false },
  ...{ unreadRunIds: [], unreadCount: 0, hasUnreadFailedRun: false, running: false, latestRunAt: 0 },
}
function item(
  id: string,
  {
    schedule,
    ...more
  }: Partial<Omit<RemoteSessionListItem, 'session'>> & {
    schedule?: Partial<SessionScheduleInfo>
    session?: object
  } = {},
): RemoteSessionListItem {
  // The id doubles as the age in minutes: item 2 dates from 11:58, so a lower id is more recent.
  // An id that is not a number would make toISOString throw.
  const time = new Date(NOW - Number(id) * 60_000).toISOString()
  const session = {
    id,
    title: id,
    status: 'active',
    source: 'scheduler',
    createdAt: time,
    updatedAt: time,
    ...more.session,
  }
  const base = toRemoteSessionListItem(session as RemoteSession, NOW)
  // The session comes last because more.session holds just the overrides and would otherwise
  // replace the complete one. Schedule values are laid over the quiet defaults.
  return { ...base, scheduleInfo: { ...NO_RUNS, ...schedule }, ...more, session: session as RemoteSession }
}
/**
 * Attention is off unless asked for, which stands for a phase that somebody has already seen.
 */
const live = (phase: string, attention = false) =>
  ({ liveActivity: { sessionId: '', phase, compactDetail: '', attention } }) as Partial<RemoteSessionListItem>
/**
 * The interrupted turn is the one that was active, and the last end at 900 lies before its start
 * at 1000. Moving that end to 1000 in a case below is enough to turn the error into a plain time.
 */
const interrupted = { interruptedTurnStartedAt: 1000, activeTurnStartedAt: 1000, lastTurnEndedAt: 900 }

test.each([
  ['a turn that broke off', item('1', { session: interrupted }), 'error'],
  ['one that was cleared, nobody knows when', item('1', { session: { ...interrupted, clearedAt: 'soon' } }), 'time'],
  ['one that ended after all', item('1', { session: { ...interrupted, lastTurnEndedAt: 1000 } }), 'time'],
  [
    'an unread failure while the next run goes on',
    item('1', { schedule: { hasUnreadFailedRun: true, running: true } }),
    'error',
  ],
  ['a question while work goes on', item('1', { pendingInteractionCount: 1, ...live('running') }), 'awaiting'],
  ['an old error that somebody has seen', item('1', live('error')), 'time'],
  ['a result that nobody has seen', item('1', live('completed', true)), 'done'],
  ['an unread run', item('1', { schedule: { unreadCount: 1 } }), 'done'],
])('the mark of %s', (_, task, expected) => {
  expect(resolveMobileSessionRowStatus(task, false).status).toBe(expected)
})

test('a folded group speaks for the run that needs somebody, an open one for its latest', () => {
  const [group] = groupAutomationListItems(
    [item('1'), item('2', live('completed', true)), item('3', live('error', true))],
    NOW,
  )
  // Run 3 is the oldest, yet its error goes before the unseen result of run 2 and the quiet run 1.
  const folded = resolveMobileSessionRowStatus(group as RemoteSessionListItem, false)
  expect([folded.status, folded.target.session.id]).toEqual(['error', '3'])
  // With the third argument true the runs are visible themselves, so the row falls back to run 1,
  // the newest.
  const open = resolveMobileSessionRowStatus(group as RemoteSessionListItem, false, true)
  expect([open.status, open.target.session.id]).toEqual(['time', '1'])
  const tasks = [item('1', { pendingInteractionCount: 1 }), item('2', live('completed', true)), item('3')]
  // Running and the dot are reported side by side: task 3 runs, while the dot comes from the
  // question of task 1, which outranks the result of task 2.
  expect(resolveMobileCollapsedGroupStatus(tasks, (id) => id === '3')).toEqual({ running: true, dot: 'awaiting' })
})

// The count of 3 is handed in by the test. A paused schedule shows no next run although one is
// set, a start 30 seconds ago still reads as imminent, and 90 minutes ahead come out as 1 hour.
test.each([
  [{ unreadCount: 2 }, 'needAttention 2'],
  [{ running: true }, 'automationRunning'],
  [{ allSchedulesStopped: true }, 'stopped · runCount 3'],
  [{ scheduleStatus: 'paused' as const, nextFireAt: NOW }, 'totalRuns 3'],
  [{ nextFireAt: NOW - 30_000 }, 'imminent · runCount 3'],
  [{ nextFireAt: NOW + 90 * 60_000 }, 'nextRunHours 1 · runCount 3'],
])('the line of an automation with %o', (schedule, expected) => {
  // Stands in for the translator and returns the last part of the key plus the count, as in
  // "needAttention 2". That way the cases check the choice of text without depending on a
  // language; a missing count is dropped.
  const t = (key: string, options: { count?: number } = {}) =>
    [key.split('.').at(-1), options.count].filter(Boolean).join(' ')
  expect(automationGroupPreview(item('1', { schedule }), 3, t, NOW)).toBe(expected)
})
