/*
 * Checks how scheduler events are read, what each makes the phone refresh, and how the store turns
 * them into version counters per computer. The table covers the reading alone; the later tests
 * send events through the store and compare its snapshots.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { remoteScheduleEventStore as store } from './remote-schedule-event-store'
import { normalizeSchedulerEvent, projectScheduleEvent, shouldRefreshRunsForSchedule } from './schedule-events'

// The store is a single instance shared by the whole module, so counters and marks would leak from
// one test into the next.
beforeEach(() => store.clearAll())

// A listed type is not enough: 'fired' without a run and 'completed' without a session turn
// unknown. 'toString' guards against names that objects inherit.
test.each([
  [null, { type: 'unknown', rawType: null }],
  [
    { type: ' fired ', scheduleId: ' s ', runId: 'r', more: 1 },
    { type: 'fired', scheduleId: 's', runId: 'r' },
  ],
  [
    { type: 'fired', scheduleId: 's' },
    { type: 'unknown', rawType: 'fired' },
  ],
  [
    { type: 'completed', scheduleId: 's', runId: 'r' },
    { type: 'unknown', rawType: 'completed' },
  ],
  [
    { type: 'failed', scheduleId: 's', runId: 'r' },
    { type: 'failed', scheduleId: 's', runId: 'r', error: '' },
  ],
  [{ type: 'toString' }, { type: 'unknown', rawType: 'toString' }],
])('%j is read as %j', (payload, event) => {
  expect(normalizeSchedulerEvent(payload)).toEqual(event)
})

test('what nobody understands may have changed everything', () => {
  const { runRefresh, ...rest } = projectScheduleEvent('?').refresh
  expect(rest).toEqual({ scheduleList: true, sessionIndex: true, unreadSummary: true })
  expect(shouldRefreshRunsForSchedule(runRefresh, 's')).toBe(true)
  expect(shouldRefreshRunsForSchedule(runRefresh, '')).toBe(false)
})

test('each event moves only what it changes', () => {
  const changed = vi.fn()
  const stop = store.subscribe(changed)
  // Neither call may wake a subscriber: the first names no computer, and 'runtime-state' has no
  // effects.
  store.apply('', { type: 'all-read' })
  store.apply('pc', { type: 'runtime-state' })
  expect(changed).not.toHaveBeenCalled()
  store.apply('pc', { type: 'deferred', scheduleId: 's', runId: 'r' })
  expect(store.getSnapshot('pc')).toMatchObject({ version: 1, runsVersion: 1, sessionIndexVersion: 0 })
  store.apply('pc', { type: 'read', scheduleId: 's' })
  // Two events give version 2 and runsVersion 2, but only 'read' touches the index and clears
  // unread runs. Neither one concerns the schedule list.
  const read = { version: 2, runsVersion: 2, sessionIndexVersion: 1, unreadClearVersion: 1, scheduleListVersion: 0 }
  expect(store.getSnapshot('pc')).toMatchObject(read)
  stop()
})

test('a computer that went away is marked once, and again only after news from it', () => {
  store.invalidateDeviceMirrors(['pc', 'pc', ''])
  const first = store.getMirrorInvalidationSnapshot()
  store.invalidateDeviceMirrors(['pc'])
  // The identical object is expected, so a repeated mark causes no change that a subscriber could
  // see.
  expect(store.getMirrorInvalidationSnapshot()).toBe(first)
  store.apply('pc', { type: 'ready' })
  store.invalidateDeviceMirrors(['pc'])
  expect(store.getMirrorInvalidationSnapshot().get('pc')).toBeGreaterThan(first.get('pc') ?? 0)
  // The counters stand at zero after the mark, although 'ready' was applied just before.
  expect(store.getSnapshot('pc').version).toBe(0)
  store.clearDeviceMirrorInvalidation('pc')
  expect(store.getMirrorInvalidationSnapshot().size).toBe(0)
})
