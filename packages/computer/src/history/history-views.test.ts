/*
 * Checks on a started test computer that folded pages, once unfolded, neither lose nor repeat a
 * row. It walks from the newest page to the oldest, fetches the rows behind each piece of work and
 * compares the ids with the plain list of messages.
 */
import type { HistoryRow, HistoryViewItem, HistoryViewPage, SessionRecord } from 'tamber-shared/records'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { startComputer, type TestComputer } from '../testing/test-phone.ts'

let computer: TestComputer
beforeEach(async () => {
  computer = startComputer()
  await computer.phone.open()
})
afterEach(() => computer.end())

test('pages and the work behind them give back every row of a long history once', async () => {
  const { phone } = computer
  const sessions = await phone.invoke<SessionRecord[]>('local-db:sessions:list')
  const { id } = sessions.find(({ title }) => title === 'Walk through all beds') as SessionRecord
  const rows = await phone.invoke<HistoryRow[]>('local-db:messages:list', id, { limit: 500 })

  let items: HistoryViewItem[] = []
  // Undefined asks for the newest page, null ends the walk.
  let cursor: string | null | undefined
  while (cursor !== null) {
    const page: HistoryViewPage = await phone.invoke('local-db:messages:view', id, cursor ? { cursor } : {})
    expect(page.items.length).toBeLessThanOrEqual(20)
    // Each page is older than the one before, so it goes in front.
    items = [...page.items, ...items]
    cursor = page.hasMore ? page.nextCursor : null
  }
  const found: string[] = []
  for (const item of items) {
    const held =
      item.type === 'messages'
        ? item
        : await phone.invoke<{ messages: HistoryRow[] }>('local-db:messages:work-details', id, item.summary, {})
    found.push(...held.messages.map((row) => row.id))
  }
  // The plain list comes newest first and is turned round to match.
  expect(found).toEqual(rows.reverse().map((row) => row.id))
})
