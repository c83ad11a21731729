/*
 * Checks plans from end to end: how calls are grouped into cards, how steps and task lines are
 * read, when the latest plan counts as known, and how the end of a turn marks a plan. The helpers
 * build short transcripts from partial rows whose ids are their positions, so the expected keys
 * can be read off the order of the rows.
 */
import type { MessageRow } from 'tamber-shared/records'
import { expect, test } from 'vitest'
import { taskRecordsFromPlainResult } from '../agents/task-records'
import { applyCodexPlanSnapshotOnDone, markCodexPlanTurnFailed } from './codex-plan-patches'
import { getLatestMessageTodoState } from './latest-plan'
import { findMessageTodoInsertions } from './plan-insertions'
import { extractPlanTodos } from './plan-steps'

/**
 * Defaults make a row a plain user message, and a given field overrides them. Ids start from 0 on
 * each call, so rows of two calls joined together repeat them.
 */
const rowsOf = (...rows: Partial<MessageRow>[]): MessageRow[] =>
  rows.map((row, at) => ({ id: `${at}`, clientId: `${at}`, role: 'user', content: 'Go', createdAt: '', ...row }))
const call = (toolName: string, toolInput: object, toolUseId?: string): Partial<MessageRow> => ({
  ...{ role: 'tool_use', content: null, toolName, toolInput, toolUseId },
})
const todo = (status: string) => call('TodoWrite', { todos: [{ content: 'Dig', status }] })
/**
 * Empty because the defaults of `rowsOf` already make it a message that bounds a plan.
 */
const user = {}
const cards = (...rows: Partial<MessageRow>[]) =>
  [...findMessageTodoInsertions(rowsOf(...rows))].map(([at, { key }]) => `${key}@${at}`)

// The cases pair up: the same calls with a plain user message between them give two cards, with a
// steering or scheduled one a single card. The task case shows the exception, where an update of a
// held task crosses the user message.
test.each([
  ['calls of one turn keep one card', [todo('pending'), todo('running')], ['todo-0@1']],
  ['a new turn begins another', [todo('pending'), user, todo('pending')], ['todo-0@0', 'todo-2@2']],
  ['a word thrown in does not', [todo('pending'), { delivery: 'steer' }, todo('pending')], ['todo-0@2']],
  ['nor does a message of a schedule', [todo('pending'), { automationOrigin: {} }, todo('pending')], ['todo-0@2']],
  ['a finished plan is not taken up again', [todo('completed'), todo('pending')], ['todo-0@0', 'todo-1@1']],
  [
    'nor is a sealed one',
    [{ ...todo('pending'), terminalPlanSnapshot: true }, todo('pending')],
    ['todo-0@0', 'todo-1@1'],
  ],
  [
    'subagents have plans of their own',
    [todo('pending'), { ...todo('pending'), parentToolUseId: 'toolu_1' }],
    ['todo-0@0'],
  ],
  [
    'a task goes on in the next turn',
    [call('TaskCreate', { id: '1', subject: 'Dig' }), user, call('TaskUpdate', { taskId: '1', status: 'completed' })],
    ['todo-0@2'],
  ],
])('plans: %s', (_name, rows, expected) => {
  expect(cards(...rows)).toEqual(expected)
})

test('steps are read from every form in which agents write them', () => {
  const steps = (input: object, toolName = 'update_plan') =>
    extractPlanTodos(toolName, input)?.map(({ content, status }) => `${content}:${status}`)
  // The bare 1 is no record and is skipped, while the number 2 as content becomes text.
  expect(steps({ todos: [{ content: 'a', status: 'inProgress' }, 1, { content: 2 }] }, 'TodoWrite')).toEqual([
    'a:in_progress',
    '2:pending',
  ])
  // The only entry of `items` has empty content, so the steps come from `plan`, trimmed.
  expect(steps({ items: [{ content: '', text: 'x' }], plan: [{ step: ' b ', status: 'completed' }] })).toEqual([
    'b:completed',
  ])
  // The carriage return goes with the trimming and blank lines give no step.
  expect(steps({ text: '1. a\r\n- b\n\n' })).toEqual(['a:in_progress', 'b:pending'])
  // The null of the function turns into undefined through `?.map`.
  expect(steps({ todos: [] }, 'TodoWrite')).toBeUndefined()
})

test.each([
  ['Task #3 created successfully: Write docs', [{ id: '3', status: 'pending', subject: 'Write docs' }]],
  ['#3 [completed] Write docs [blocked by #2]', [{ id: '3', status: 'completed', subject: 'Write docs' }]],
  ['#3 [ ] X', [{ id: '3', status: '', subject: 'X' }]],
  ['Task#3 created successfully: X\nTask # created successfully: X\nTask #3\n#3 [] X', []],
])('a result line tells of a task: %s', (line, expected) => {
  // The last case joins four near misses, such as a missing space, number or status, and none of
  // them may yield a record.
  expect(taskRecordsFromPlainResult(line)).toEqual(expected)
})

test('the latest plan is known only when the messages tell all of it', () => {
  const state = (...rows: Partial<MessageRow>[]) => {
    const { insertion, isResolved } = getLatestMessageTodoState(rowsOf(...rows), { taskHistoryMayBeIncomplete: true })
    return [insertion?.key ?? null, isResolved]
  }
  const created = call('TaskCreate', { id: '1', subject: 'Dig' })
  const update = (status: string) => call('TaskUpdate', { taskId: '1', status })
  expect(state(user)).toEqual([null, true])
  expect(state(todo('pending'))).toEqual(['todo-0', true])
  expect(state(todo('pending'), call('TodoWrite', { todos: [] }))).toEqual([null, true])
  expect(state(update('completed'))).toEqual([null, false])
  // A creation in the first row leaves the plan unresolved; the same creation after a user
  // message, as below, resolves it.
  expect(state(created)).toEqual([null, false])
  expect(state(user, created)).toEqual(['todo-1', true])
  // Deleting the only task leaves no card, yet the answer is known.
  expect(state(user, created, update('deleted'))).toEqual([null, true])
})

test('the end of a turn seals its plan once, or marks it as failed once', () => {
  const plan = [{ step: 'Dig' }]
  const rows = rowsOf(user, call('update_plan', { plan }, 'plan:p'))
  const sealed = applyCodexPlanSnapshotOnDone(rows, null, 'p', 'completed', 5)
  expect(sealed).toMatchObject({ changed: true, toolUseId: 'plan:p' })
  expect(sealed.messages[1]).toMatchObject({ terminalPlanSnapshot: true, terminalPlanAtMs: 5, toolInput: { plan } })
  // The later time 6 must not replace the 5 of the first seal.
  expect(applyCodexPlanSnapshotOnDone(sealed.messages, null, 'p', 'completed', 6).changed).toBe(false)
  expect(markCodexPlanTurnFailed(sealed.messages).changed).toBe(false)
  const failed = applyCodexPlanSnapshotOnDone(rows, [{ step: 'Sow' }], 'p', 'failed')
  expect(failed.messages[1]).toMatchObject({ turnCompleted: false, toolInput: { plan: [{ step: 'Sow' }] } })
  expect(markCodexPlanTurnFailed(rows)).toMatchObject({ changed: true, toolUseId: 'plan:p' })
  // A user message after the plan keeps the mark off it.
  expect(markCodexPlanTurnFailed([...rows, ...rowsOf(user)]).changed).toBe(false)
  // The rows passed in must stay as they were, although two calls above marked their plan as
  // failed.
  expect(rows[1]).not.toHaveProperty('turnCompleted')
})
