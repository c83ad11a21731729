/*
 * Checks how rows fold into view items, previews, deferred subagent work and short lines. Small
 * builders make partial rows, and `rowsOf` completes them with ids equal to their position.
 * Expected keys can therefore be read as row numbers: "5" is the sixth row, and "work-1" is work
 * anchored at the second.
 */
import { expect, test } from 'vitest'
import type { HistoryRow, HistoryViewItem } from '../records.ts'
import { historyWorkSummaries } from './history-items.ts'
import { projectHistoryView } from './history-projection.ts'
import { HISTORY_WORK_LINE_MAX_BYTES, projectHistoryWorkLines } from './history-work-lines.ts'

/**
 * Rows lie one second apart and are user messages unless a field says otherwise, so `{}` stands
 * for a plain question.
 */
const rowsOf = (...rows: Partial<HistoryRow>[]): HistoryRow[] =>
  rows.map((row, at) => ({
    ...{ id: `${at}`, clientId: `${at}`, role: 'user', content: 'Go' },
    createdAt: `2026-01-05T09:00:${String(at).padStart(2, '0')}.000Z`,
    ...row,
  }))
const call = (toolUseId: string, toolName = 'Read', input: object = {}, more: object = {}) => ({
  ...{ role: 'tool_use', toolUseId, content: { toolName, input } },
  ...more,
})
const result = (toolUseId: string, content: unknown = 'ok') => ({ role: 'tool_result', toolUseId, content })
const thought = (content: unknown = 'Hm.') => ({ role: 'thinking', content })
const answer = { role: 'assistant', content: 'Done.', agentMeta: { turnCompleted: true } }
/**
 * A group with children becomes a pair of its key and its children's keys; all else is its key
 * alone.
 */
const keys = (items: readonly HistoryViewItem[]): unknown[] =>
  items.map((item) => (item.type === 'work' && item.children ? [item.key, keys(item.children)] : item.key))

// Each case gives the rows, then the keys without subagent scopes, then the keys with them. The
// edit is the case where the two differ: its rows stand alone in the first and fold into one group
// in the second. In the third case row 3 answers a call from before the spoken text, so it stands
// alone inside the group, which takes its name from the next call, row 4.
test.each<[string, Partial<HistoryRow>[], unknown[], unknown[]]>([
  [
    'an edit among reads',
    [{}, call('a'), result('a'), call('b', 'Edit'), result('b'), answer],
    ['0', '1', '2', '3', '4', '5'],
    ['0', 'work-1', '5'],
  ],
  [
    'a thought without words',
    [{}, thought({ text: '', durationMs: 5 }), thought(''), answer],
    ['0', 'work-1', '2', '3'],
    ['0', 'work-1', '2', '3'],
  ],
  [
    'a result that comes after something was said',
    [{}, call('a'), { role: 'assistant', content: '# Now' }, result('a'), call('b'), result('b'), answer],
    ['0', 'work-1', '2', ['work-4', ['3', 'work-4']], '6'],
    ['0', 'work-1', '2', ['work-4', ['3', 'work-4']], '6'],
  ],
  [
    'a result that shows a picture',
    [{}, call('a'), result('a', 'zephyn-media://x'), answer],
    ['0', '1', '2', '3'],
    ['0', '1', '2', '3'],
  ],
])('%s', (_name, rows, plain, scoped) => {
  expect(keys(projectHistoryView(rowsOf(...rows), false))).toEqual(plain)
  expect(keys(projectHistoryView(rowsOf(...rows), false, true))).toEqual(scoped)
})

test('work that goes on shows its newest five steps alone', () => {
  const preview = (count: number) => {
    const steps = Array.from({ length: count }, (_, at) => call(`${at}`))
    const [work] = historyWorkSummaries(projectHistoryView(rowsOf({}, ...steps), true))
    return [work?.preview?.key, work?.preview?.firstMessageId]
  }
  // With seven calls in rows 1 to 7 the newest five begin at row 3. The key stays the same, as it
  // comes from the whole work and not from the first step shown.
  expect([preview(3), preview(7)]).toEqual([
    ['preview-work-1', '1'],
    ['preview-work-1', '3'],
  ])
})

test('what a subagent did hangs under the call that started it, nested ones with it', () => {
  const inside = (parentUuid: string) => ({ agentMeta: { parentUuid, model: 'm' } })
  const rows = rowsOf(
    {},
    call('a', 'Agent'),
    call('b', 'Agent', {}, inside('a')),
    call('c', 'Read', {}, inside('b')),
    answer,
  )
  // Call "b" runs inside "a" and "c" inside "b", so rows 2 and 3 leave the list and both count
  // under row 1.
  const items = projectHistoryView(rows, false, true)
  expect(keys(items)).toEqual(['0', '1', '4'])
  expect(items[1]).toMatchObject({
    deferred: { key: 'subagent-work-1', parentToolUseId: 'a', model: 'm', messageCount: 2 },
  })
})

test('a revision changes with every character', () => {
  const revision = (text: string) =>
    historyWorkSummaries(projectHistoryView(rowsOf({}, thought(text), answer), false))[0]?.revision
  // Both texts have the same length, so a revision made from lengths alone would fail here.
  expect(revision('abc')).not.toBe(revision('abd'))
})

test('folded work tells in a few short lines what it was about', () => {
  const steps = Array.from({ length: 5 }, (_, at) => call(`${at}`, 'Read', { file_path: `/w/${at}.ts` }))
  // Each "ä" takes two bytes in UTF-8, so a limit that counted characters would let the line grow
  // too long.
  const long = call('x', 'Bash', { command: 'ä'.repeat(5_000), description: 'ä'.repeat(5_000) })
  const lines = projectHistoryWorkLines(rowsOf(thought('a\n b'), ...steps, result('4'), long), true)
  // Five lines remain, so the thought in row 0 and the call in row 1 fall away. The result in row
  // 6 makes no line of its own but marks its call, row 5, as done.
  expect(lines.map(({ key }) => key)).toEqual(['2', '3', '4', '5', '7'])
  expect(lines.map((line) => line.kind === 'tool' && line.status)).toEqual([
    'running',
    'running',
    'running',
    'done',
    'running',
  ])
  for (const line of lines)
    expect(new TextEncoder().encode(JSON.stringify(line)).length).toBeLessThanOrEqual(HISTORY_WORK_LINE_MAX_BYTES)
  // Runs of white space shrink to one space, and the text is cut to 159 characters plus the
  // ellipsis, 160 in all.
  expect(projectHistoryWorkLines(rowsOf(thought('x \n'.repeat(200))), false)).toEqual([
    { kind: 'thinking', key: '0', text: `${'x '.repeat(80).slice(0, 159)}…`, truncated: true },
  ])
})
