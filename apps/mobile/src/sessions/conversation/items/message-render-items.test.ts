/*
 * Checks how normalized messages become the rows of the conversation. Small builders make raw
 * rows, messagesOf normalizes them, and the tests compare the result of buildLinearItems, the flat
 * list, or of buildMessageRenderItems, the list with work folded into groups. Most expectations
 * are lists of keys, and a key ends in the place of a row, so they show both which rows were
 * joined and in what order they stand. Where a case needs fields that the rows do not carry, the
 * test writes them onto the normalized messages first.
 */
import { HISTORY_GAP_SPLIT_MS } from 'tamber-shared/history/work-runs'
import type { MessageRow } from 'tamber-shared/records'
import { expect, test } from 'vitest'
import { normalizeRemoteMessages } from '../messages/normalize-messages'
import { buildLinearItems } from './linear-items'
import { buildMessageRenderItems } from './message-render-items'
import type { MessageRenderItem } from './render-items'

/**
 * A fixed start keeps the expected times exact. The clock moves before a row is stamped, so the
 * first row stands at START plus one second unless it sets its own `after`.
 */
const START = Date.parse('2026-01-05T09:00:00.000Z')
/** Rows a second apart, named by their places. */
const rowsOf = (...rows: (Partial<MessageRow> & { after?: number })[]): MessageRow[] => {
  // `after` is the pause before its own row, and is taken out so that it does not end up in the
  // row. The row is spread last, so it can override any of the defaults.
  let time = START
  return rows.map(({ after = 1_000, ...row }, at) => {
    time += after
    const createdAt = new Date(time).toISOString()
    return { id: `${at}`, clientId: `${at}`, role: 'user', content: '', createdAt, ...row }
  })
}
const user = (content = 'Well?', more = {}) => ({ role: 'user', content, ...more })
const said = (content: string, more = {}) => ({ role: 'assistant', content, ...more })
/**
 * Carries turnCompleted, which plain `said` lacks. The cases below need both, to tell a closed
 * turn from mere words.
 */
const answer = (content = 'Done.') => said(content, { agentMeta: { turnCompleted: true } })
const thought = { role: 'thinking', content: 'Hm.' }
/**
 * The id stands on the row and in the content. `more` goes onto the row, not into the input.
 */
const call = (toolUseId: string, toolName = 'Read', input: object = {}, more = {}) => ({
  ...{ role: 'tool_use', toolUseId, content: { toolName, input, toolUseId } },
  ...more,
})
const result = (toolUseId: string, content = 'ok') => ({ role: 'tool_result', toolUseId, content })

const messagesOf = (...rows: Parameters<typeof rowsOf>) => normalizeRemoteMessages(rowsOf(...rows))
/**
 * A work group becomes a pair of its key and the keys within it, so nesting can be compared as
 * plain arrays.
 */
const keys = (items: readonly MessageRenderItem[]): unknown[] =>
  items.map((item) => (item.type === 'work_group' ? [item.key, keys(item.children)] : item.key))
const grouped = (streaming: boolean, ...rows: Parameters<typeof rowsOf>) =>
  buildMessageRenderItems(messagesOf(...rows), { isSessionStreaming: streaming })

test('once a turn is answered, the work and the remarks before the answer fold into one group', () => {
  // With the answer these are rows 0 to 5: user, thinking, call, remark, call, answer.
  const turn = [user(), thought, call('a'), said('Let me look.'), call('b')]
  const items = grouped(false, ...turn, answer())
  expect(keys(items)).toEqual([
    'message-0',
    ['work-summary-1', [['work-1', ['thinking-1', 'tools-2']], 'message-3', ['work-4', ['tools-4']]]],
    'message-5',
  ])
  // The group is timed from the user's message to the answer, not from the first work: the
  // question stands at START + 1 s and the answer, the sixth row, at START + 6 s, which makes 5 s.
  expect(items[1]).toMatchObject({ startedAtMs: START + 1_000, durationMs: 5_000, isStreaming: false })
  // While the agent is at it nobody knows yet which words are the answer; only the newest work is under way.
  const live = grouped(true, ...turn)
  // Without a summary group the same rows stay side by side, with the remark between two work
  // groups.
  expect(keys(live)).toEqual(['message-0', ['work-1', ['thinking-1', 'tools-2']], 'message-3', ['work-4', ['tools-4']]])
  expect(live.flatMap((item) => (item.type === 'work_group' ? [item.isStreaming] : []))).toEqual([false, true])
})

/**
 * Marks words as a remark by the agent's own statement. Without it, two texts in a row before the
 * end both count as answers, as the second and third cases below show.
 */
const commentary = { agentMeta: { assistantPhase: 'commentary' } }
/**
 * A resume comes as a user row, yet in the last case below it does not keep the work before it
 * from being folded.
 */
const resume = user('', { agentMeta: { autoResume: true } })
// Each case has a name, the rows, and the keys expected once the session no longer streams. A
// summary group takes its number from the first work, not from its first child: in the case of the
// earlier answer it is work-summary-2 although message-1 opens it.
test.each<[string, Parameters<typeof rowsOf>, unknown[]]>([
  [
    'work after the last words: not answered yet',
    [user(), said('So.'), call('a')],
    ['message-0', 'message-1', ['work-2', ['tools-2']]],
  ],
  [
    'answers side by side',
    [user(), call('a'), said('One'), answer()],
    ['message-0', ['work-1', ['tools-1']], 'message-2', 'message-3'],
  ],
  [
    'a remark right before the answer',
    [user(), call('a'), said('One', commentary), answer()],
    ['message-0', ['work-summary-1', [['work-1', ['tools-1']], 'message-2']], 'message-3'],
  ],
  [
    'what was written to be read stays',
    [user(), call('a'), said('# Plan\n\nFirst'), call('b'), answer()],
    ['message-0', ['work-1', ['tools-1']], 'message-2', ['work-3', ['tools-3']], 'message-4'],
  ],
  [
    'an earlier answer of the turn',
    [user(), answer('One'), call('a'), answer()],
    ['message-0', ['work-summary-2', ['message-1', ['work-2', ['tools-2']]]], 'message-3'],
  ],
  [
    'a turn that was resumed',
    [user(), call('a'), answer('One'), resume, answer()],
    ['message-0', ['work-summary-1', [['work-1', ['tools-1']], 'message-2']], 'message-3', 'message-4'],
  ],
])('%s', (_name, rows, expected) => {
  expect(keys(grouped(false, ...rows))).toEqual(expected)
})

test('a long pause parts the turn and the run of tools', () => {
  // The pause lies before the second call, so it is the one gap that changes between the two runs.
  const shape = (after: number) => keys(grouped(false, user(), call('a'), { ...call('b'), after }))
  // A pause of exactly the limit still joins both calls under the key of the first; one
  // millisecond more gives the second call a group of its own.
  expect(shape(HISTORY_GAP_SPLIT_MS)).toEqual(['message-0', ['work-1', ['tools-1']]])
  expect(shape(HISTORY_GAP_SPLIT_MS + 1)).toEqual(['message-0', ['work-1', ['tools-1']], ['work-2', ['tools-2']]])
})

/**
 * The text of the entry stays the same, so two plans differ in their status alone.
 */
const todos = (status: string) => ({ todos: [{ content: 'Weed', status }] })
test('a plan has one card, where it last changed; calls that only keep it are not shown', () => {
  const plan = (id: string, status: string) => call(id, 'TodoWrite', todos(status))
  // The card keeps the key of the first plan call, row 1, but moves to the place of the later
  // change, row 3, between the calls of rows 2 and 4. A stable key lets the list treat it as the
  // same card after the move.
  const items = buildLinearItems(messagesOf(user(), plan('a', 'running'), call('b'), plan('c', 'completed'), call('d')))
  expect(keys(items)).toEqual(['message-0', 'tools-2', 'todo-1', 'tools-4'])
  expect(items[2]).toMatchObject({ todos: [{ content: 'Weed', status: 'completed' }], isStreaming: false })
})

test('tasks that agents keep one by one are known from what their calls returned', () => {
  // The call names only a subject. The number that TaskUpdate later refers to stands in the text
  // of the result, so without the results the update for task 1 could not be matched to "Dig".
  const create = (id: string, subject: string) => call(id, 'TaskCreate', { subject })
  const [, card] = buildLinearItems(
    messagesOf(
      ...[user(), create('a', 'Dig'), result('a', 'Task #1 created successfully: Dig')],
      ...[create('b', 'Sow'), result('b', 'Task #2 created successfully: Sow')],
      ...[call('c', 'TaskUpdate', { taskId: '1', status: 'completed' }), result('c')],
    ),
  )
  expect(card).toMatchObject({
    key: 'todo-1',
    todos: [
      { content: 'Dig', status: 'completed' },
      { content: 'Sow', status: 'pending' },
    ],
  })
})

test('cards for the end of a turn wait for the next message of the user, not for a word thrown in', () => {
  const cards = JSON.stringify({ zqt_card_id: 'now', zqt_anchor_card_id: 'late' })
  // Row 3 is a steer, thrown into the running turn, and row 4 is the real next message. The late
  // card must therefore pass row 3 and land before row 4.
  const messages = messagesOf(user(), call('a'), answer(), user('And?', { delivery: 'steer' }), user())
  // The fields are set after normalizing. The call lists both cards, and turnEndCardIds singles
  // out the one that has to wait.
  Object.assign(messages[1] as object, { cardIds: ['now', 'late'], turnEndCardIds: ['late'], secondaryBody: cards })
  const items = buildLinearItems(messages)
  expect(keys(items)).toEqual([
    'message-0',
    'tools-1',
    'media-1',
    'message-2',
    'message-3',
    'turn-end-media-1',
    'message-4',
  ])
  // One call yields two media items, and each holds just its own share of the card ids, so neither
  // card is drawn twice.
  expect(items.flatMap((item) => (item.type === 'tool_media' ? item.tools.map(({ cardIds }) => cardIds) : []))).toEqual(
    [['now'], ['late']],
  )
})

test('a task is shown once: at its call, or at the end when the call is not loaded', () => {
  const update = { provider: 'codex', taskId: 't', parentToolUseId: 'a', status: 'running' } as const
  // The same update is filed under its task id and under the id of its call. Walking the map
  // without care for that would show the task twice.
  const updates = new Map([
    ['t', update],
    ['a', update],
  ])
  // The last argument asks for updates whose call is not among the messages. In the first case
  // below the call is there, so the update adds no second row.
  const shown = (...rows: Parameters<typeof rowsOf>) => keys(buildLinearItems(messagesOf(...rows), updates, true))
  expect(shown(user(), call('a', 'collab:spawnAgent'))).toEqual(['message-0', 'task-a'])
  expect(shown(user())).toEqual(['message-0', 'task-update-a'])
})

test('a picture that a finished answer of the turn shows itself is not shown again below the tools', () => {
  const url = 'https://a.b/c.png'
  // One node of the interface block that the answer carries in its text; its source is the same
  // address as the media of the call.
  const node = JSON.stringify({ seq: 1, op: 'create', id: 'i', kind: 'image', parent: 'root', props: { src: url } })
  // While the answer still streams, the picture stays below the tools as media-1. Once the answer
  // is finished, that row goes, as the answer shows the picture itself.
  const shown = (isStreaming?: true) => {
    const messages = messagesOf(user(), call('a'), said(`\`\`\`zephyn-ui\n${node}\n\`\`\``))
    Object.assign(messages[1] as object, { media: [{ kind: 'image', url }] })
    Object.assign(messages[2] as object, { isStreaming })
    return keys(buildLinearItems(messages))
  }
  expect([shown(), shown(true)]).toEqual([
    ['message-0', 'tools-1', 'message-2'],
    ['message-0', 'tools-1', 'media-1', 'message-2'],
  ])
})
