/*
 * Checks that damaged history data neither stops the conversation from opening nor hides a newer
 * message. A page goes through the shared reader into a view snapshot, and from there with one
 * live row into the render items. The tests then look for the key of that row, which is not part
 * of the page.
 */
import { projectHistoryView } from 'tamber-shared/history/history-projection'
import { readHistoryPage } from 'tamber-shared/history/read-history'
import type { HistoryRow } from 'tamber-shared/records'
import { expect, test } from 'vitest'
import { chooser, damaged } from '@/lib/testing/damaged'
import type { MessageRenderItem } from '../../conversation/items/render-items'
import { realLookingRows } from '../../conversation/real-looking-rows'
import { HistoryViewController } from '../history-view-controller'
import { buildMobileHistoryRenderItems } from './history-render-items'

/** The conversation as the phone shows it after the computer answered `page`, with one message since. */
function openHistory(page: unknown): MessageRenderItem[] {
  // No call can be answered, so what is shown comes from the given page and the live row alone.
  const refuse = () => Promise.reject(new Error('offline'))
  const view = new HistoryViewController({ page: refuse, details: refuse, expanded: refuse })
  const read = readHistoryPage(page)
  // A page that cannot be read at all leaves no items, and the live row must still appear. Ready
  // is set by hand because the controller has read nothing.
  const snapshot = { ...view.getSnapshot(), items: read?.items ?? [], ready: true }
  const newest = { id: 'n', clientId: 'n', role: 'assistant', content: 'New', createdAt: '2026-01-02T00:00:00.000Z' }
  return buildMobileHistoryRenderItems({
    ...{ view, snapshot, streaming: false, sessionId: 's', localUserClientIds: new Set() },
    ...{ messages: [newest], staleTail: new Set(['n']) },
  })
}
const keysOf = (items: readonly MessageRenderItem[]) => JSON.stringify(items.map(({ key }) => key))

test('a thought that ended in an impossible time hides neither the work around it nor what came later', () => {
  // A Date holds at most 8.64e15 ms, so 1.7e18 is no time that it can show.
  const rows = realLookingRows().map((row) =>
    row.role === 'thinking' ? { ...row, content: { text: 'Hm.', finishedAt: 1.7e18 } } : row,
  )
  const page = { items: projectHistoryView(rows as HistoryRow[], false), hasMore: false, nextCursor: null }
  expect(keysOf(openHistory(page))).toContain('message-n')
  // A computer that does not know better counts the work until then.
  const older = JSON.parse(JSON.stringify(page), (key, value) => (key === 'endedAtMs' ? 1.7e18 : value))
  // The reviver visits nested values too, so an endedAtMs at any depth has been replaced.
  expect(keysOf(openHistory(older))).toContain('message-n')
})

test('a history with any one damaged part still opens, with what came later', () => {
  const items = projectHistoryView(realLookingRows() as HistoryRow[], false)
  for (let seed = 1; seed <= 1_000; seed += 1) {
    // The seed fixes the chooser's number, 23,757 for seed 3, and the messages below name the seed
    // of a failing round.
    const page = { hasMore: false, nextCursor: null, items: damaged(items, chooser(seed * 7_919)) }
    // Emptied for each round, so keys from the round before cannot pass for this one's.
    let shown = ''
    const open = () => {
      shown = keysOf(openHistory(page))
    }
    expect(open, `seed ${seed}`).not.toThrow()
    expect(shown, `seed ${seed}`).toContain('message-n')
  }
})
