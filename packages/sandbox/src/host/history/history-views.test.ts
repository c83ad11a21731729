/*
 * Tests folding from both ends. The first test asks a started computer for its pages, newest
 * first, fetches the rows behind each work item and compares them all with the plain list. The
 * others hand made-up rows straight to projectHistoryView and look at the keys that come out. The
 * small makers below fill in ids and times, so that a test spells out just the roles, texts and
 * marks that it is about.
 */
import type { SessionRecord } from 'tamber-shared/records'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { startComputer, type TestComputer } from '../testing/test-phone.ts'
import type { HistoryItem, HistoryRow, WorkItem } from './history-items.ts'
import { projectHistoryView } from './project-view.ts'

interface Page {
  items: HistoryItem[]
  hasMore: boolean
  nextCursor: string | null
}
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

  let items: HistoryItem[] = []
  let cursor: string | null | undefined
  while (cursor !== null) {
    const page: Page = await phone.invoke('local-db:messages:view', id, cursor ? { cursor } : {})
    expect(page.items.length).toBeLessThanOrEqual(20)
    // Pages run from new to old while the items in a page run from old to new, so an older page
    // goes in front.
    items = [...page.items, ...items]
    cursor = page.hasMore ? page.nextCursor : null
  }
  const found: string[] = []
  for (const item of items) {
    // One answer is read for each work and its cursor is left alone, so each work in this session
    // has to fit into one page of details.
    const held =
      item.type === 'messages'
        ? item
        : await phone.invoke<{ messages: HistoryRow[] }>('local-db:messages:work-details', id, item.summary, {})
    found.push(...held.messages.map((row) => row.id))
  }
  // Order counts here, and so does a row that comes twice. The plain list is turned round because
  // it starts with the newest row.
  expect(found).toEqual(rows.reverse().map((row) => row.id))
})

/**
 * The last character of the id becomes the second of the time, so ids must end in a digit: 'a5' is
 * written at 09:00:05.
 */
const row = (id: string, role: string, content: unknown, more: Partial<HistoryRow> = {}): HistoryRow => ({
  id,
  clientId: id,
  role,
  content,
  createdAt: `2026-01-05T09:00:0${id.slice(-1)}.000Z`,
  ...more,
})
const call = (id: string, toolName: string, more?: Partial<HistoryRow>) =>
  row(id, 'tool_use', { toolName, input: {} }, { toolUseId: id, ...more })
const answer = (id: string, text: string) => row(id, 'assistant', text, { agentMeta: { turnCompleted: true } })
const keys = (items: readonly HistoryItem[]) => items.map(({ key }) => key)

// The answer a5 seals the turn at index 3. The three rows before it are foldable, 'Hm.' being far
// shorter than 400 characters, and they go into one item named after its first step, t2.
test('remarks between tools fold away with them; the answer stays', () => {
  const turn = [row('u1', 'user', 'Well?'), call('t2', 'Read'), row('a3', 'assistant', 'Hm.'), call('t4', 'Read')]
  const [question, work, reply] = projectHistoryView([...turn, answer('a5', 'Done.')], false)
  expect(keys([question, work, reply] as HistoryItem[])).toEqual(['u1', 'work-summary-t2', 'a5'])
  expect(keys((work as WorkItem).children ?? [])).toEqual(['work-t2', 'a3', 'work-t4'])
  // While the agent is at it, nobody knows yet which words are the answer.
  expect(keys(projectHistoryView(turn, true))).toEqual(['u1', 'work-t2', 'a3', 'work-t4'])
})

test('work of a subagent hangs under the call that started it', () => {
  const nested = call('t3', 'Read', { agentMeta: { parentUuid: 't2' } })
  const items = projectHistoryView(
    [row('u1', 'user', 'Well?'), call('t2', 'Agent'), nested, answer('a4', 'Done.')],
    false,
  )
  expect(keys(items)).toEqual(['u1', 't2', 'a4'])
  expect(items[1]).toMatchObject({ deferred: { key: 'subagent-work-t2', parentToolUseId: 't2', firstMessageId: 't3' } })
})
