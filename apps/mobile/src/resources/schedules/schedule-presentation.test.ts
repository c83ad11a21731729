/*
 * Checks how automations and their runs are sorted, counted, worded and previewed before deletion.
 * The helpers build records with fixed defaults, so each test spells out only the fields that
 * matter to it. Times are small numbers of milliseconds set against `NOW`, which keeps the results
 * independent of the real clock. The expected texts are the exact Chinese strings that users see.
 */
import { expect, test } from 'vitest'
import { buildScheduleDeletePreview, describeScheduleDeletePreview } from './schedule-delete-preview'
import { buildSchedulePauseConfirmation, formatRunDuration, summarizeRun } from './schedule-presentation'
import type { ScheduleRecord, ScheduleRunRecord } from './schedule-records'
import {
  countUnreadRuns,
  displayRunsForMobile,
  shouldShowFailedScheduleNotice,
  sortSchedulesForMobile,
} from './schedule-runs'

const NOW = 10_000_000
/**
 * By default a run succeeded at 1_000 under automation 's' and has no read time; whatever is in
 * `more` wins over these.
 */
const run = (id: string, more: Partial<ScheduleRunRecord> = {}): ScheduleRunRecord => ({
  ...{ id, scheduleId: 's', status: 'success', firedAt: 1_000 },
  ...more,
})
const schedule = (id: string, more: Partial<ScheduleRecord> = {}): ScheduleRecord => ({
  ...{ id, name: id, status: 'active' },
  ...more,
})
const ids = (list: readonly { id: string }[]) => list.map(({ id }) => id).join(' ')

test('paused automations come last, and the others by when they last ran', () => {
  // The paused one fired last, at 9, and still goes to the end, while an expired one is sorted
  // with the active ones.
  const list = [
    schedule('paused', { status: 'paused', lastFiredAt: 9 }),
    schedule('yesterday', { lastFiredAt: 1 }),
    schedule('today', { status: 'expired', lastFiredAt: 2 }),
  ]
  expect(ids(sortSchedulesForMobile(list))).toBe('today yesterday paused')
  // With no run times to compare, the given order stays.
  expect(ids(sortSchedulesForMobile([schedule('b'), schedule('a')]))).toBe('b a')
})

test('the runs of one task share a row', () => {
  // 'new' at 2_000 stands for both runs of task 't'; the run without a session keeps a row of its
  // own.
  const runs = [
    run('old', { sessionId: 't' }),
    run('new', { sessionId: 't', firedAt: 2_000 }),
    run('alone', { firedAt: 500 }),
  ]
  expect(ids(displayRunsForMobile(runs))).toBe('new alone')
})

test('what is still to come, was read or was made good is no news', () => {
  // 'made-good' failed at 500, before the successes of the same automation at 1_000. The failure
  // under 'o' has no later success to cancel it.
  const runs = [
    run('future', { firedAt: NOW + 1 }),
    run('read', { readAt: 5 }),
    run('made-good', { status: 'failed', firedAt: 500 }),
    run('fresh', { readAt: 0 }),
    run('other', { scheduleId: 'o', status: 'failed' }),
    run('stopped', { status: 'aborted' }),
  ]
  expect(countUnreadRuns(runs, NOW)).toBe(2)
})

// Tenths are rounded below a minute, so 1_250 reads 1.3. From a minute on, part seconds are
// dropped, long times stay in minutes, and negative input counts as 0.
test.each([
  [500, '500 ms'],
  [1_250, '1.3 秒'],
  [45_250, '45.3 秒'],
  [61_500, '1 分 1 秒'],
  [7_200_000, '120 分钟'],
  [-5, '0 ms'],
])('%i ms reads %s', (duration, text) => {
  expect(formatRunDuration(duration)).toBe(text)
})

test('a run offers what can be done with it', () => {
  // The session id is cut to its first eight characters in the text, and without an end time the
  // duration is unknown.
  const legacy = summarizeRun(run('legacy-session:a', { sessionId: 'abcdefghij' }), NOW)
  expect(legacy).toMatchObject({ openSessionLabel: '打开', deleteLabel: null, markReadLabel: null })
  expect(legacy.meta).toBe('耗时未知 · 任务 abcdefgh')
  // From 1_000 to 91_000 is 90 seconds, hence 1 分 30 秒.
  const stopped = summarizeRun(run('a', { status: 'aborted', finishedAt: 91_000 }), NOW)
  expect(stopped).toMatchObject({ restartLabel: '重跑', meta: '耗时 1 分 30 秒 · 可重新执行' })
  // 120 is the limit for the whole detail: 200 characters come out as 120, and a text of exactly
  // 120 is left as it is.
  expect(summarizeRun(run('a', { resultText: 'x'.repeat(200) }), NOW).detail).toHaveLength(120)
  expect(summarizeRun(run('a', { resultText: 'x'.repeat(120) }), NOW).detail).toBe('x'.repeat(120))
})

test('only an automation at work asks before it is paused', () => {
  expect(buildSchedulePauseConfirmation(schedule('a'), 0)).toBeNull()
  // The count may arrive as text: '2' is read as a number, while 'some' is none and so asks
  // nothing.
  expect(buildSchedulePauseConfirmation(schedule('a'), 'some')).toBeNull()
  expect(buildSchedulePauseConfirmation(schedule('a'), '2')?.preview).toBe('正在执行: 2 次')
})

test('a task that was there before its automation is not deleted with it', () => {
  const runs = [run('a', { sessionId: 'own' }), run('b', { sessionId: 'made' }), run('c', { sessionId: 'not-this' })]
  // The runs fired at 1_000, so 'own', created at 10, was there before and is kept, while 'made'
  // at 1_001 came from its run.
  const created: Record<string, number> = { own: 10, made: 1_001 }
  const preview = buildScheduleDeletePreview({
    ...{ runs, excludedSessionId: 'not-this', furtherSessionIds: ['more'], inflight: 2.5 },
    createdAt: (id) => created[id] ?? 0,
  })
  // 'more' comes first and is accepted although its creation time reads 0, so further sessions are
  // not held against a run. The inflight 2.5 is cut to 2.
  expect(preview).toEqual({ sessionIds: ['more', 'made'], sessionCount: 2, inflightCount: 2 })
  // The wording follows `sessionCount`, not the ids, which are still two here.
  expect(describeScheduleDeletePreview({ ...preview, sessionCount: 0 })).toBe(
    '没有找到由它生成的任务，还有 2 次执行正在进行',
  )
})

test('whatever the task says of itself comes before an old failure', () => {
  // An empty object is enough to count as a failure; only its presence matters here.
  expect(shouldShowFailedScheduleNotice({ latestFailedRun: {} })).toBe(true)
  expect(shouldShowFailedScheduleNotice({ latestFailedRun: {}, running: true })).toBe(false)
  expect(shouldShowFailedScheduleNotice({ latestFailedRun: null })).toBe(false)
})
