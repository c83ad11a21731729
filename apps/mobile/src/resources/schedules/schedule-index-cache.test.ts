/*
 * Checks the schedule index cache together with the loader beneath it, using fake reads and a
 * clock kept in `now`. The first tests drive the throttled load directly and count how often the
 * read runs, to show when a result or a failure is shared, kept or dropped. The later ones pass
 * fake transports through the shared load or the plain loader and look at the index that comes
 * out. The cache tests all use the device key 'pc', so each depends on the reset before it.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { unresponsiveDevicesStore } from '@/device-link/provider/unresponsive-devices'
import {
  clearSessionScheduleIndexCache,
  getScheduleIndexInvalidationVersion,
  invalidateOfflineScheduleIndexFailureFor,
  loadSessionScheduleIndexThrottled,
  loadSharedSessionScheduleIndex,
  noteScheduleEventInIndexCache,
  sessionMayHaveScheduleRuns,
} from './schedule-index-cache'
import { replaceSessionScheduleIndexEntries } from './schedule-index-entries'
import { loadSessionScheduleIndex } from './schedule-index-load'
import type { SessionScheduleIndex } from './session-schedule-index'

const nothing: SessionScheduleIndex = new Map()
let now: number
/**
 * The clock is read through a closure, so assigning `now` inside a test moves time for the next
 * call.
 */
const load = (read: () => Promise<SessionScheduleIndex>) =>
  loadSessionScheduleIndexThrottled('pc', read, { now: () => now })
/**
 * The code is both the message and a property, so `toThrow` can match it and the code-based checks
 * can find it.
 */
const failure = (code: string) => Object.assign(new Error(code), { code })
// The cache lives in module variables; without this a settled load for 'pc' would still be
// reusable in the next test.
beforeEach(() => {
  clearSessionScheduleIndexCache()
  now = 0
})

test('screens share one load for half a minute', async () => {
  const read = vi.fn(async () => nothing)
  await Promise.all([load(read), load(read)])
  // The load settled at 0, so 29_999 is still below the 30_000 limit and 30_000 no longer is.
  now = 29_999
  await load(read)
  expect(read).toHaveBeenCalledTimes(1)
  now = 30_000
  await load(read)
  expect(read).toHaveBeenCalledTimes(2)
})

test('an event during a load sends those who joined it for a second one', async () => {
  const answers: ((index: SessionScheduleIndex) => void)[] = []
  const read = vi.fn(() => new Promise<SessionScheduleIndex>((resolve) => answers.push(resolve)))
  const [first, joined] = [load(read), load(read)]
  const version = getScheduleIndexInvalidationVersion('pc')
  // The event arrives while the only load is pending, so the entry is marked rather than removed.
  // `first` started that load and keeps its result; `joined` must read again.
  noteScheduleEventInIndexCache('pc', { invalidate: true })
  answers[0]?.(nothing)
  expect(await first).toBe(nothing)
  // The second read starts only after the joined caller has woken from the first result, some
  // microtasks later, so it has to be waited for.
  await vi.waitFor(() => expect(read).toHaveBeenCalledTimes(2))
  const second = new Map()
  answers[1]?.(second)
  expect(await joined).toBe(second)
  expect(getScheduleIndexInvalidationVersion('pc')).toBe(version + 1)
})

test('a failure is not repeated until the computer may answer differently', async () => {
  const read = vi.fn(() => Promise.reject(failure('DEVICE_OFFLINE')))
  await load(read).catch(() => {})
  await expect(load(read)).rejects.toThrow('DEVICE_OFFLINE')
  expect(read).toHaveBeenCalledTimes(1)
  // Dropping the offline failure permits one more read. The device is marked before it fails, so
  // the same DEVICE_OFFLINE error is now remembered as 'unresponsive' and the load after it is
  // served from memory.
  invalidateOfflineScheduleIndexFailureFor('pc')
  unresponsiveDevicesStore.markUnresponsive('pc')
  await load(read).catch(() => {})
  await load(read).catch(() => {})
  expect(read).toHaveBeenCalledTimes(2)
  // Time still stands at 0: removing the mark is enough to end the remembered failure.
  unresponsiveDevicesStore.clearUnresponsive('pc')
  await load(read).catch(() => {})
  expect(read).toHaveBeenCalledTimes(3)
})

const row = { scheduleId: 'a', runId: 'r1', scheduleName: 'Nightly', status: 'running', sessionId: '' }
/**
 * Row and policy meet through run 'r1': since the run is running, its session 's1' is taken from
 * the policy.
 */
const sidebar = { runs: [row], inflightPolicies: [{ runId: 'r1', sessionId: 's1' }] }

test('a session without automations is known to have none until an event names it', async () => {
  const schedule = { list: async () => [], listRuns: async () => [], listSidebarIndexRuns: async () => sidebar }
  const index = await loadSharedSessionScheduleIndex('pc', { schedule })
  // `list` answered with an empty array, which counts as the list of automations, so the name
  // 'Nightly' in the row goes unused and the id 'a' is expected instead.
  expect(index.get('s1')).toMatchObject({ scheduleName: 'a', running: true })
  const may = (sessionId: string) => sessionMayHaveScheduleRuns('pc', sessionId)
  expect([may('s1'), may('s2'), sessionMayHaveScheduleRuns('pc', 's2', 'scheduler')]).toEqual([true, false, true])
  // The membership was current, so it moves to the new version with 's2' added, and 's3' is still
  // known to have none.
  noteScheduleEventInIndexCache('pc', { invalidate: true, sessionId: 's2' })
  expect([may('s2'), may('s3')]).toEqual([true, false])
  noteScheduleEventInIndexCache('pc', { invalidate: true, scheduleListChanged: true })
  expect(may('s3')).toBe(true)
})

test('an older host is asked for the runs of each automation; what says that it cannot now is no answer', async () => {
  const run = (id: string, firedAt: number, status: string) => ({
    id,
    scheduleId: 'a',
    sessionId: 's1',
    firedAt,
    status,
  })
  const schedule = {
    list: async () => [{ id: 'a', name: 'Nightly', targetSessionId: 's1' }, { id: 'b' }],
    listRuns: async (id: string) => {
      // NOT_FOUND for one automation only leaves it without runs; the index is still built from
      // the other.
      if (id === 'b') throw failure('NOT_FOUND')
      return [run('r1', 1, 'failed'), run('r2', 2, 'success'), run('r3', 3, 'failed')]
    },
    listSidebarIndexRuns: () => Promise.reject(failure('CHANNEL_NOT_ALLOWED')),
  }
  const index = await loadSessionScheduleIndex({ schedule })
  // The failure 'r1' at 1 is followed by the success 'r2' at 2, so it is not among the unread;
  // 'r3' failed after that and is.
  expect(index.get('s1')).toMatchObject({
    unreadRunIds: ['r2', 'r3'],
    latestFailedRun: { runId: 'r3', failureKind: 'execution' },
    latestRunAt: 3,
  })
  // The second load builds new objects with equal content, and `toBe` demands the very map that
  // was passed in.
  expect(replaceSessionScheduleIndexEntries(index, ['s1'], await loadSessionScheduleIndex({ schedule }))).toBe(index)

  const busy = { ...schedule, listRuns: () => Promise.reject(failure('DEVICE_UNRESPONSIVE')) }
  await expect(loadSessionScheduleIndex({ schedule: busy })).rejects.toThrow('DEVICE_UNRESPONSIVE')
  const damaged = { ...schedule, listSidebarIndexRuns: async () => ({ runs: [{ runId: 'r1' }] }) }
  await expect(loadSessionScheduleIndex({ schedule: damaged })).rejects.toThrow('Invalid schedule index row')
})
