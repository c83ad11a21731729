/*
 * Checks the search through the rows of a conversation, the preview cut around a match, and the
 * stepping from hit to hit. One fixed list with several kinds of rows serves the queries.
 */
import { expect, test } from 'vitest'
import type { NormalizedMessage } from '../messages/normalized-message'
import {
  findMessageSearchHits,
  findTextSearchHit,
  nextMessageSearchIndex,
  normalizeMessageSearchIndex,
} from './message-search'
import type { MessageRenderItem } from './render-items'

/**
 * The cast allows messages with just the fields that the search reads.
 */
const message = (key: string, body: string, more = {}) =>
  ({ key, kind: 'assistant', label: '', body, source: { id: key }, ...more }) as unknown as NormalizedMessage
/**
 * The media row holds "bar" too, yet the query for "bar" below expects hits from `m` and `g`
 * alone.
 */
const items = [
  { type: 'message', key: 'm', message: message('m1', 'foo\n  bar') },
  { type: 'thinking', key: 'th', message: message('t1', 'hm'), redacted: false },
  { type: 'tool_group', key: 'g', tools: [message('g1', 'x'), message('g2', 'bar', { label: 'Read' })] },
  { type: 'todo', key: 'td', todos: [{ content: 'c', status: 'pending' }], createdAt: '', isStreaming: false },
  {
    type: 'agent_task',
    key: 'at',
    toolCall: message('a1', '', { source: { content: { input: { prompt: 'Look' } } } }),
    createdAt: '',
  },
  { type: 'tool_media', key: 'me', tools: [message('x', 'bar')] },
  {
    type: 'work_group',
    key: 'w',
    children: [{ type: 'message', key: 'in', message: message('w1', 'deep') }],
    isStreaming: false,
  },
] as MessageRenderItem[]

// Each hit is written as row key, source key, label and preview. For "deep" the row is the outer
// group `w`, while the source is the message `w1` inside it.
test.each([
  ['  Foo   BAR ', ['m m1 assistant foo bar']],
  ['bar', ['m m1 assistant foo bar', 'g g2 Read Read bar']],
  ['思考', ['th th thinking 思考 hm']],
  ['pending', ['td td todo pending c']],
  ['look', ['at at agent_task Look']],
  ['deep', ['w w1 assistant deep']],
  [' ', []],
])('%j is found', (query, hits) => {
  const found = findMessageSearchHits(items, query)
  expect(found.map(({ itemKey, sourceKey, label, preview }) => [itemKey, sourceKey, label, preview].join(' '))).toEqual(
    hits,
  )
})

test('a preview shows what stands around the match', () => {
  // The text has 200 characters with the match at 100. The preview runs from 68 to 151, so both
  // ends are cut and get dots.
  const block = { itemKey: '', sourceKey: '', label: '', text: `${'a'.repeat(100)}xyz${'b'.repeat(97)}` }
  expect(findTextSearchHit(block, 'XYZ')?.preview).toBe(`...${'a'.repeat(32)}xyz${'b'.repeat(48)}...`)
  expect(findTextSearchHit(block, ' ')).toBeNull()
})

test('stepping goes round', () => {
  // With five hits, 4 steps on to 0 and 0 steps back to 4; -1 means that no hit is chosen yet.
  const steps = [
    [4, 'next'],
    [0, 'previous'],
    [-1, 'next'],
    [-1, 'previous'],
  ] as const
  expect(steps.map(([from, direction]) => nextMessageSearchIndex(5, from, direction))).toEqual([0, 4, 0, 4])
  expect([
    normalizeMessageSearchIndex(5, 7),
    normalizeMessageSearchIndex(0, 3),
    nextMessageSearchIndex(0, 0, 'next'),
  ]).toEqual([4, -1, -1])
})
