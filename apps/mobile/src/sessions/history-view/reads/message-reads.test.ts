/*
 * Checks how messages are read and windowed: gaps, hidden pages, rows added since, marks, list
 * changes, a reopened session and topic subscriptions. The reading tests play the computer with
 * arrays and callbacks and record what was asked of it, so the number or order of steps is part of
 * what they expect. The helpers put rows on one fixed clock; changing their spacing or the page
 * limit of 20 changes the traced results.
 */
import { HISTORY_GAP_SPLIT_MS } from 'tamber-shared/history/work-runs'
import type { MessageRow, SessionRecord } from 'tamber-shared/records'
import { expect, test } from 'vitest'
import type { MessagePage } from '@/device-link/remote-sync/message-window-paging'
import { projectLoadedMessageWindow, projectLoadedMessageWindowIncrementally } from '../window/loaded-window'
import { evaluateMessageWindowUpdate } from '../window/message-window-updates'
import { createTransientTopicSubscriptionCoordinator, syncSessionMessageWindow } from '../window/session-window-sync'
import { initialHiddenHistoryChase, planHiddenHistoryChase } from './hidden-history-chase'
import {
  backfillHistoryWindowGap,
  findHistoryWindowGap,
  HISTORY_BACKFILL_MAX_REQUESTS,
  historyWindowGapKey,
} from './history-gaps'
import { collectCompleteIncrementalMessages } from './incremental-messages'

const START = Date.parse('2026-01-05T09:00:00.000Z')
const row = (id: string, ms = 0, more: Partial<MessageRow> = {}): MessageRow => ({
  ...{ id, role: 'user', content: id, createdAt: new Date(START + ms).toISOString() },
  ...more,
})
/**
 * One row a second, with the number in its name equal to its second: `rows(50, 10)` gives r10 to
 * r59.
 */
const rows = (count: number, first = 0) =>
  Array.from({ length: count }, (_, at) => row(`r${first + at}`, (first + at) * 1_000))
const page = (messages: MessageRow[], limit = 20): MessagePage => ({ messages, limit, reducedByPayloadTooLarge: false })

test('only a pause longer than half an hour may hide messages; the newest is looked at first', () => {
  const gap = (ms: number) => findHistoryWindowGap([row('a'), row('b', ms)])
  expect([gap(HISTORY_GAP_SPLIT_MS), gap(HISTORY_GAP_SPLIT_MS + 1)?.newerId]).toEqual([null, 'b'])
  const window = [row('a'), row('b', 2 * HISTORY_GAP_SPLIT_MS), row('c', 4 * HISTORY_GAP_SPLIT_MS)]
  const newest = findHistoryWindowGap(window)
  expect(newest?.newerId).toBe('c')
  // The key of the newest gap is passed in to leave that gap out, so the search falls back to the
  // one before it.
  expect(newest && findHistoryWindowGap(window, new Set([historyWindowGapKey(newest)]))?.newerId).toBe('b')
})

test('a gap is filled from its newer side, in whatever order the computer lists its rows', async () => {
  const hidden = rows(50, 10)
  const all = [row('old'), ...hidden, row('new', 2 * HISTORY_GAP_SPLIT_MS)]
  const fill = async (
    host: readonly MessageRow[],
    order: 'newest' | 'oldest',
    cancelAfter = Number.POSITIVE_INFINITY,
  ) => {
    // Just the two ends go into the search, so the rows between them are what has to be
    // discovered.
    const gap = findHistoryWindowGap([host[0] as MessageRow, host.at(-1) as MessageRow])
    if (!gap) throw new Error('no gap')
    let reads = 0
    const merged = new Set<string | undefined>()
    const outcome = await backfillHistoryWindowGap(gap, {
      listPage: async (before, limit) => {
        reads++
        // The last rows before the cursor, in order of age; the reversal below turns a fresh slice
        // and leaves the host as it was.
        const listed = host
          .slice(
            0,
            host.findIndex(({ id }) => id === before),
          )
          .slice(-limit)
        return order === 'newest' ? listed.reverse() : listed
      },
      merge: (found) => {
        for (const { id } of found) merged.add(id)
      },
      isCancelled: () => reads >= cancelAfter,
    })
    return { outcome, reads, found: hidden.filter(({ id }) => merged.has(id)).length }
  }
  for (const order of ['newest', 'oldest'] as const)
    expect(await fill(all, order)).toEqual({ outcome: 'covered', reads: 4, found: 50 })
  expect(await fill([all[0] as MessageRow, all.at(-1) as MessageRow], 'newest')).toMatchObject({
    outcome: 'contiguous',
    reads: 1,
  })
  // The flag turns true with the second read; the one hidden row that was merged stays merged.
  expect(await fill(all, 'newest', 2)).toMatchObject({ outcome: 'cancelled', found: 1 })
  // These 900 rows end at 909 seconds, well before the newer end at one hour, so the list stays in
  // order while the gap is too long for the allowed requests.
  const endless = [row('old'), ...rows(900, 10), row('new', 2 * HISTORY_GAP_SPLIT_MS)]
  const { outcome, reads } = await fill(endless, 'newest')
  expect([outcome, reads <= HISTORY_BACKFILL_MAX_REQUESTS]).toEqual(['budget', true])
})

test('earlier pages are fetched by themselves while nothing shows, until the computer stands still', () => {
  const input = { scope: 's', enabled: true, visibleCount: 0, canLoadEarlier: true, loading: false }
  let state = initialHiddenHistoryChase('s')
  const plan = (cursor: string) => {
    const next = planHiddenHistoryChase(state, { ...input, cursor })
    state = next.state
    return next.load
  }
  // The repeated `b` shows that the last load moved nothing, which stops the chase; `c` is then
  // refused although it is new.
  expect([plan('a'), plan('b'), plan('b'), plan('c')]).toEqual([true, true, false, false])
  state = initialHiddenHistoryChase('s')
  // Thirty different cursors, so standing still can't be what ends the chase: it is the cap of 20
  // loads.
  expect(Array.from({ length: 30 }, (_, at) => plan(`${at}`)).filter(Boolean)).toHaveLength(20)
})

test('new rows are taken only when none can be missing', async () => {
  const held = rows(60)
  const after = (cursor: string) => held.slice(held.findIndex(({ id }) => id === cursor) + 1)
  const collect = (anchor: number, initialPage: MessagePage, backwards = held) =>
    collectCompleteIncrementalMessages({
      initialPage,
      afterMessage: held[anchor] as MessageRow,
      fetchAfter: async (cursor) => page(after(cursor).slice(0, 20)),
      fetchLatest: async () => page(backwards.slice(-20)),
      fetchBefore: async (cursor) =>
        page(
          backwards
            .slice(
              0,
              backwards.findIndex(({ id }) => id === cursor),
            )
            .slice(-20),
        ),
    })
  // Five rows fall short of the limit of 20, so the first page already proves the end.
  expect(await collect(54, page(held.slice(55)))).toEqual(held.slice(55))
  // A full page proves nothing: r30 to r49 follow, again full, then the ten rows r50 to r59, which
  // end it.
  expect(await collect(9, page(held.slice(10, 30)))).toEqual(held.slice(10))
  // The page reaches back to the row that is held: only a walk from the end can tell.
  expect(await collect(9, page(held.slice(9, 20)))).toEqual(held.slice(10))
  // The list walked back now begins at r15: the pages r40 to r59, r20 to r39 and the short r15 to
  // r19 don't meet r9, so the result is null.
  expect(await collect(9, page(held.slice(9, 20)), held.slice(15))).toBeNull()
})

test('marks of a shortened memory show once, and only between messages', () => {
  const mark = (id: string) => row(`mobile-system-compact:${id}`, 0, { systemCardType: 'compact' })
  const window = [mark('a'), row('1'), mark('b'), mark('c'), row('2'), mark('d'), row('mobile-system-x'), mark('e')]
  const names = (list: readonly MessageRow[]) => list.map(({ id }) => id?.replace(/mobile-system-(compact:)?/, ''))
  // Mark `a` goes because no message precedes it; of `b` and `c` the later stays, and so it is
  // with `d` and `e`, which only a system row parts.
  expect(names(projectLoadedMessageWindow(window))).toEqual(['1', 'c', '2', 'x', 'e'])
  const plain = rows(3)
  // The very same array must come back when nothing is left out.
  expect(projectLoadedMessageWindow(plain)).toBe(plain)
  const first = projectLoadedMessageWindowIncrementally({
    messages: window,
    changedIndexes: new Set(),
    structureToken: 1,
  })
  const changed = window.with(4, row('2!'))
  const next = projectLoadedMessageWindowIncrementally({
    messages: changed,
    changedIndexes: new Set([2, 4]),
    previous: first,
    structureToken: 1,
  })
  // Index 4 in the window is index 2 in the projection; the other changed index, 2, is the hidden
  // mark `b` and has no place to report.
  expect([names(next.projected), [...next.changedIndexes]]).toEqual([['1', 'c', '2!', 'x', 'e'], [2]])
  // The earlier projection must keep its old row and not be changed in place.
  expect(names(first.projected)).toContain('2')
})

// The columns are the keys before and after, whether the reader was near the bottom, and then the
// expected kind, anchor key, following and sign for new messages. Each letter is one key.
test.each([
  ['ab', 'abc', false, 'appended-tail', null, false, true],
  ['bc', 'abc', false, 'prepended-older', 'b', false, false],
  ['bc', 'abcd', true, 'expanded-both-ends', 'b', true, false],
  ['ab', 'ba', true, 'replaced', null, true, false],
  ['ab', 'ab', true, 'unchanged', null, false, false],
  ['', '', true, 'unchanged', null, false, false],
  ['', 'a', false, 'initial', null, true, false],
])(
  'a list that goes from "%s" to "%s"',
  (from, to, wasNearBottom, kind, anchorKey, follows, showNewMessageIndicator) => {
    const update = evaluateMessageWindowUpdate({ previousKeys: [...from], nextKeys: [...to], wasNearBottom })
    expect(update).toMatchObject({ kind, anchorKey, shouldAutoFollow: follows, showNewMessageIndicator })
  },
)

test('a reopened session reads its messages only when its record changed', async () => {
  const record = (updatedAt: string) => ({ id: 's', updatedAt }) as SessionRecord
  const sync = async (fresh: string, more = {}) => {
    // Kept in order of arrival, so a case shows not just what was committed but what came first.
    const done: string[] = []
    const work = syncSessionMessageWindow({
      readMetadata: async () => record(fresh),
      readLatest: async () => page(rows(1)),
      isReopen: true,
      isCurrent: () => true,
      storedSession: record('1'),
      isWindowSynced: () => true,
      commitMessages: () => done.push('messages'),
      commit: (_session, history) => done.push(history ? 'with page' : 'as held'),
      historyConfirmation: {
        key: 'k',
        generation: 1,
        generationRef: { current: 1 },
        commit: () => done.push('confirmed'),
      },
      ...more,
    })
    await work.catch(() => done.push('failed'))
    return done
  }
  expect(await sync('1')).toEqual(['as held', 'confirmed'])
  expect(await sync('2')).toEqual(['messages', 'confirmed', 'with page'])
  const readMetadata = () => Promise.reject(new Error('gone'))
  // The read of the record fails, yet the eager messages were already committed.
  expect(await sync('1', { eager: true, readMetadata })).toEqual(['messages', 'confirmed', 'failed'])
})

test('a topic is subscribed once at a time, and again once the first attempt is given up', async () => {
  const coordinator = createTransientTopicSubscriptionCoordinator(async (attempt) => attempt().catch(attempt))
  const calls: string[] = []
  let isStale = false
  const start = (name: string, stale = () => false) =>
    coordinator.start({
      identity: 'i',
      isStale: stale,
      reopenLink: async () => calls.push(`reopen ${name}`),
      subscribe: async () => {
        calls.push(name)
        if (calls.length === 1) throw new Error('lost')
      },
    })
  const first = start('a', () => isStale)
  expect(start('b')).toBe(first)
  isStale = true
  const second = start('c')
  expect(second).not.toBe(first)
  await Promise.all([first, second])
  // No `b`, because that call shared the first promise. A second `a` or a `reopen` would show that
  // the first attempt went on after it had become stale.
  expect(calls).toEqual(['a', 'c'])
})
