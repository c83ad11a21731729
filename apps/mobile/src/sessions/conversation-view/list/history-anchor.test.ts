/*
 * Checks that a reading position survives changes to the list, and how much space short content
 * leaves above itself. The helpers build bare render items, and rows are placed by the real
 * RowPlaces, 100 high unless a test says otherwise, in a viewport of 300. The tests that find a
 * row again capture an anchor in one list and resolve it in another, so the expected offsets can
 * be worked out by hand.
 */
import { expect, test } from 'vitest'
import type { MessageRenderItem } from '../../conversation/items/render-items'
import type { NormalizedMessage } from '../../conversation/messages/normalized-message'
import {
  captureMobileHistoryAnchor,
  mobileMessageHistoryAnchorIdentity as identityOf,
  mobileHistoryTopOffsetAdjustment,
  mobileMessageHistoryRowKeyByIdentity,
  mobileMessageHistoryOnlyExpandedFirstWorkGroup as onlyExpandedFirst,
  resolveMobileHistoryAnchorOffset,
} from './history-anchor'
import { RowPlaces } from './row-window'

const message = (key: string) => ({ type: 'message', key, message: { key } as NormalizedMessage }) as MessageRenderItem
/**
 * The key comes from the first tool, so an older tool put in front changes it, while the tools
 * keep their own keys.
 */
const tools = (...keys: string[]) =>
  ({ type: 'tool_group', key: `group-${keys[0]}`, tools: keys.map((key) => ({ key })) }) as MessageRenderItem
const work = (...children: MessageRenderItem[]) =>
  ({ type: 'work_group', key: `work-${children[0]?.key}`, children, isStreaming: false }) as MessageRenderItem

function layout(rows: MessageRenderItem[], scroll: number, heights: Record<string, number> = {}) {
  const measured = new Map(rows.map(({ key }) => [key, heights[key] ?? 100]))
  const places = new RowPlaces(rows, measured)
  return {
    data: rows,
    start: places.indexAt(scroll),
    scroll,
    scrollLength: 300,
    contentLength: places.end,
    // Every row given here is measured, so NaN comes back only for an index outside the list.
    positionAtIndex: (index: number) => (measured.has(rows[index]?.key ?? '') ? places.top(index) : Number.NaN),
    sizeAtIndex: (index: number) => places.height(index),
    positionByKey: (key: string) => (places.indexOf(key) < 0 ? Number.NaN : places.top(places.indexOf(key))),
    keyByIdentity: (identity: string) => mobileMessageHistoryRowKeyByIdentity(rows, identity),
  }
}
const keyOf = ({ key }: { key: string }) => key

test('the row being read is found again below a page of older rows', () => {
  const rows = ['a', 'b', 'c', 'd'].map(message)
  const anchor = captureMobileHistoryAnchor(layout(rows, 130), keyOf, identityOf)
  // Row b starts at 100 and the scroll stands at 130, so its top lies 30 above the viewport.
  expect(anchor).toMatchObject({ key: 'b', viewportOffset: -30 })
  expect(anchor?.fallbacks).toHaveLength(3)
  const older = [message('x'), message('y'), ...rows]
  // Two older rows move b from 100 to 300, and 300 + 30 gives 330.
  expect(anchor && resolveMobileHistoryAnchorOffset(anchor, layout(older, 130))).toBe(330)
  const withoutRow = older.filter(({ key }) => key !== 'b')
  // With b gone the nearest fallback takes over. That is c, captured 70 below the top of the
  // viewport (200 - 130), against 130 above for a. It now starts at 300, and 300 - 70 gives 230.
  expect(anchor && resolveMobileHistoryAnchorOffset(anchor, layout(withoutRow, 130))).toBe(230)
})

test('work that older activity has joined is still the same row', () => {
  const before = [work(tools('t3', 't4')), message('answer')]
  const after = [message('question'), work(tools('t1', 't2'), tools('t3', 't4')), message('answer')]
  const anchor = captureMobileHistoryAnchor(layout(before, 10), keyOf, identityOf)
  expect(anchor).toMatchObject({ key: 'work-group-t3', identityKey: 't3' })
  // The old row key no longer exists, so the identity t3 leads to the regrouped row. That one
  // starts at 100 below the question, and it had been scrolled 10 past its top.
  expect(anchor && resolveMobileHistoryAnchorOffset(anchor, layout(after, 10))).toBe(110)
  expect(onlyExpandedFirst(before, after.slice(1))).toBe(true)
  // The question now stands first, so more than the first run of work has changed.
  expect(onlyExpandedFirst(before, after)).toBe(false)
})

test('nothing is remembered of rows that were never drawn', () => {
  const rows = Array.from({ length: 60 }, (_, index) => message(`m${index}`))
  const unmeasured = { ...layout(rows, 0), positionAtIndex: () => Number.NaN }
  expect(captureMobileHistoryAnchor(unmeasured, keyOf)).toBeUndefined()
  expect(captureMobileHistoryAnchor({ ...layout([], 0) }, keyOf)).toBeUndefined()
})

test('short content leaves room above its first row', () => {
  const edges = { baseTopOffset: 8, footerSize: 20, bottomPadding: 0 }
  const short = { ...layout([message('a')], 0), contentLength: 300 }
  // One row ends at 100, and 300 less the footer of 20 less 100 leaves 180.
  expect(mobileHistoryTopOffsetAdjustment(short, edges)).toBe(180)
  // 303 is more than the viewport of 300 plus the slack of 2, so the content counts as overflowing
  // and only the base offset is left.
  expect(mobileHistoryTopOffsetAdjustment({ ...short, contentLength: 303 }, edges)).toBe(8)
})
