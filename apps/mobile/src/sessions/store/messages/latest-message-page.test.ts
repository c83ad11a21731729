/*
 * Checks what stays in a session's window when a page of the host's newest rows is laid over it.
 * The tests fill a store with numbered rows, whose number gives both id and time, then write
 * pages, pushes or streamed text and compare the ids that are left. Refused pages show up as a
 * returned false, with the window unchanged.
 */
import { expect, test } from 'vitest'
import { at, createTestStore, range, row, rows } from '../store-fixtures'

const names = (...numbers: number[]) => numbers.map((number) => `r${number}`)

// In the first case the page spans 2 to 4, so row 3 goes; row 1 is older but stays, as the page
// shares rows with the window and the host has nothing beyond. In the third, 5 and 6 touch nothing
// that is held, so 1 and 2 would leave a hole.
test.each([
  { name: 'a row deleted inside the page goes', held: [1, 2, 3, 4], page: [2, 4], more: false, shown: [1, 2, 4] },
  {
    name: 'older rows that join the page stay',
    held: [1, 2, 3, 4],
    page: [3, 4, 5],
    more: true,
    shown: [1, 2, 3, 4, 5],
  },
  { name: 'rows behind a hole go', held: [1, 2], page: [5, 6], more: true, shown: [5, 6] },
  { name: 'a row newer than the page stays', held: [1, 2, 3], page: [1, 2], more: false, shown: [1, 2, 3] },
])('$name', ({ held, page, more, shown }) => {
  const { store, ids } = createTestStore()
  store.setMessages('s', rows(...held))
  expect(store.setLatestMessageWindow('s', rows(...page), { moreBeyondWindow: more })).toBe(true)
  expect(ids()).toEqual(names(...shown))
})

test('rows that were deleted while the phone was away go with the next page, also the newest ones', () => {
  const { store, ids } = createTestStore()
  store.setLatestMessageWindow('s', rows(1, 2, 3, 4))
  store.noteLiveStreamInterrupted()
  // Row 6 comes after the outage and is newer than the page's end at 5, so it stays, while 3 and 4
  // lie inside the span from 1 to 5 and go.
  store.appendMessage('s', row(6))
  store.setLatestMessageWindow('s', rows(1, 2, 5))
  expect(ids()).toEqual(names(1, 2, 5, 6))
})

test('a page that was asked for before a rewind brings nothing back', () => {
  const { store, push, ids } = createTestStore()
  store.setLatestMessageWindow('s', rows(1, 2, 3))
  push('local-db:messages:deleted', { ids: ['r2', 'r3'], clientIds: [] })
  store.setLatestMessageWindow('s', rows(1, 2, 3))
  // Both rows are remembered as deleted, so nothing is left of the page. It must be refused: taken
  // as an empty page it would clear r1 too.
  expect(store.setLatestMessageWindow('s', rows(2, 3))).toBe(false)
  expect(ids()).toEqual(['r1'])
  push('local-db:messages:created', { message: row(2) })
  expect(ids()).toEqual(['r1', 'r2'])
})

test('an older page is refused when the row that it continues is gone, and one from long ago as stale', () => {
  const { store, ids } = createTestStore()
  store.setLatestMessageWindow('s', rows(5, 6))
  expect(store.mergeEarlierMessages('s', rows(3, 4), { before: 'r5' })).toBe(true)
  // Row r9 is not held, so nothing tells where row 1 would join.
  expect(store.mergeEarlierMessages('s', rows(1), { before: 'r9' })).toBe(false)
  // The page ends at 2, before the span that is already covered, so it is older than what is
  // shown.
  expect(store.setLatestMessageWindow('s', rows(1, 2))).toBe(false)
  expect(ids()).toEqual(names(3, 4, 5, 6))
})

test('a page needs a bridge only when it does not reach the rows that are held', () => {
  const { store } = createTestStore()
  expect(store.latestMessageWindowNeedsBridge('s', rows(9), true)).toBe(false)
  store.setLatestMessageWindow('s', rows(1, 2, 3))
  const needs = (numbers: number[], more: boolean) => store.latestMessageWindowNeedsBridge('s', rows(...numbers), more)
  // The held span ends at 3. A page from 5 leaves a gap, unless the host has nothing older; one
  // from 3 touches the span.
  expect([needs([5, 6], true), needs([5, 6], false), needs([3, 4], true)]).toEqual([true, false, false])
})

test('while the live stream is trusted, rows that it brought need no bridge', () => {
  const { store } = createTestStore()
  store.noteLiveStreamStarted('s')
  store.setLatestMessageWindow('s', rows(1, 2))
  store.appendMessage('s', row(3))
  store.noteLiveStreamInterrupted('s')
  // This row comes after the interruption and does not extend the covered span, which still ends
  // at 3. A page from 5 therefore needs a bridge although row 5 is held.
  store.appendMessage('s', row(5))
  const needs = (number: number) => store.latestMessageWindowNeedsBridge('s', rows(number), true)
  expect([needs(3), needs(5)]).toEqual([false, true])
})

test('an empty page empties the window, but for the phone’s own cards and what was pushed meanwhile', () => {
  const { store, ids, say, clock } = createTestStore()
  store.setLatestMessageWindow('s', rows(1, 2))
  const card = store.appendLocalSystemCard('s', 'notice', {}, Date.parse(at(3)))
  expect(store.setLatestMessageWindow('s', [])).toBe(true)
  expect(ids()).toEqual([card])
  store.appendMessage('s', row(4))
  store.setLatestMessageWindow('s', [])
  expect(ids()).toEqual([card, 'r4'])
  say('Hello', 'r5')
  void clock.advance(100)
  // Streamed text is still live, so the empty answer is refused as a whole instead of clearing the
  // rows around it.
  expect(store.setLatestMessageWindow('s', [])).toBe(false)
})

test('a row that the host cut to size does not replace the whole one', () => {
  const { store } = createTestStore()
  store.setMessages('s', [row(1, { content: 'all of it', agentMeta: { model: 'a' } })])
  // The text and model of the held row survive, the time comes from the page, and the merged row
  // no longer counts as truncated.
  const cut = row(1, { content: 'all', createdAt: at(2), agentMeta: { remoteContentTruncated: true } })
  store.setLatestMessageWindow('s', [cut])
  const agentMeta = { model: 'a', remoteContentTruncated: false }
  expect(store.getMessages('s')).toEqual([row(1, { content: 'all of it', createdAt: at(2), agentMeta })])
})

test('the host’s row takes the place of the input that the phone had shown', () => {
  const { store, ids } = createTestStore()
  // The input has no id yet and stands at 9. The shared client id makes the host's row replace it,
  // so it moves to 1, before r2.
  store.mergeMessages('s', [row(9, { id: undefined, clientId: 'input', role: 'user' })])
  store.setLatestMessageWindow('s', [row(1, { clientId: 'input', role: 'user' }), row(2)])
  expect(ids()).toEqual(['r1', 'r2'])
})

test('only a screen that still shows the session writes it, and a cached copy fills only what was never read', () => {
  const { store, ids } = createTestStore()
  const authority = store.enterSessionMessageDetail('s')
  store.appendMessage('s', row(5), { listMessage: true })
  store.hydrateMessagesIfEmpty('s', rows(1, 2), { authority })
  // The first copy was let in although r5 was there, since a row from the list does not count as a
  // read. This second one comes too late.
  store.hydrateMessagesIfEmpty('s', rows(3), { authority })
  expect(ids()).toEqual(names(1, 2, 5))
  // Entering again makes the first authority outdated, so the write below is refused.
  store.enterSessionMessageDetail('s')
  expect(store.setLatestMessageWindow('s', rows(...range(1, 9)), { authority })).toBe(false)
  expect(ids()).toEqual(names(1, 2, 5))
})
