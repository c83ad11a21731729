/*
 * Follows agent tasks from raw events to the finished card. The first test feeds each map into the
 * next event, so its steps depend on their order; the others start afresh. The cases dwell on the
 * contested points: receipts against real results, stored facts against reported ones, and several
 * names for one task.
 */
import { expect, test } from 'vitest'
import { buildAgentTaskCardModel } from './agent-task-card'
import { buildSubagentRunStatusIndex, deriveAgentTaskStatus } from './agent-task-status'
import { applyAgentTaskUpdateEvent } from './agent-task-updates'

/**
 * The long form of the receipt, with an agent id and the closing sentence.
 */
const RECEIPT = 'Async agent launched successfully.\nagentId: a1\nThe agent is working in the background.'

test('updates that name a task in different ways become one record', () => {
  const first = applyAgentTaskUpdateEvent(
    undefined,
    { taskId: 't', parentToolUseId: 'p', title: 'Dig', model: 'm' },
    'codex',
    '1',
  )
  // This event gives only the id of the call, so "p" becomes the task id, while "t" stays as a key
  // to the same record. The title survives because it is left out; the null clears the model.
  const done = applyAgentTaskUpdateEvent(
    first ?? undefined,
    { parentToolUseId: 'p', status: 'completed', model: null },
    'codex',
    '2',
  )
  const record = { taskId: 'p', title: 'Dig', status: 'completed', model: null, createdAt: '1', updatedAt: '2' }
  expect([...(done ?? [])]).toEqual([
    ['t', expect.objectContaining(record)],
    ['p', expect.objectContaining(record)],
  ])
  // The record itself no longer mentions "t" and is found through the map's key alone. The unknown
  // status reads as "running" and opens the finished task again.
  expect(
    applyAgentTaskUpdateEvent(done ?? undefined, { taskId: 't', status: '?' }, 'codex', '3')?.get('p')?.status,
  ).toBe('running')
  expect(applyAgentTaskUpdateEvent(undefined, { status: 'running' }, 'codex', '1')).toBeNull()
})

// Each row holds a name, the status from the update, the result, the other facts and the expected
// status.
test.each([
  ['a result ends what was running', 'running', 'Done', {}, 'completed'],
  ['a receipt does not', 'running', 'Done', { resultIsLaunchReceipt: true }, 'running'],
  ['nor does a run that goes on', 'running', 'Done', { durableStatus: 'running' }, 'running'],
  ['a receipt alone counts as a result', undefined, 'Done', { resultIsLaunchReceipt: true }, 'completed'],
  ['what is stored wins', 'running', 'Done', { persistedStatus: 'stopped', durableStatus: 'failed' }, 'stopped'],
  ['an error is a failure', 'running', 'x', { resultIsError: true }, 'failed'],
  ['nothing known yet', undefined, ' ', {}, 'running'],
] as const)('status: %s', (_name, status, result, facts, expected) => {
  expect(deriveAgentTaskStatus(status, result, facts)).toBe(expected)
})

test('a card says what a task is and what came of it, not that it was started', () => {
  const running = { provider: 'claude-code', taskId: 't', status: 'running' } as const
  const toolInput = { description: 'Dig  the\nbeds', prompt: 'x'.repeat(300) }
  // Of the 300 characters, 259 and the ellipsis fill the limit of 260. The receipt leaves the task
  // running and gives no summary.
  const card = buildAgentTaskCardModel({ toolName: 'Agent', toolInput, update: running, result: RECEIPT })
  expect(card).toMatchObject({ status: 'running', title: 'Dig the beds', description: `${'x'.repeat(259)}…` })
  expect(card).not.toHaveProperty('summary')
  expect(buildAgentTaskCardModel({ toolName: 'Agent', update: running, result: '<tool_use_error>No' }).status).toBe(
    'failed',
  )
  const codex = { ...running, provider: 'codex', title: '/root/team/reviewer/' } as const
  // The update says "running" both times, so the text of the result makes the difference: the
  // first line says that a worker runs, the second does not and counts as an outcome.
  const worker = (result: string) => buildAgentTaskCardModel({ toolName: 'collab:spawnAgent', update: codex, result })
  expect([worker('worker-1: In_Progress'), worker('worker: done')].map(({ title, status }) => [title, status])).toEqual(
    [
      ['reviewer', 'running'],
      ['reviewer', 'completed'],
    ],
  )
  // There is no update here, so the name comes from the result that repeats it.
  expect(
    buildAgentTaskCardModel({ toolName: 'collab:spawn', toolInput: { name: 'ada' }, result: 'ada' }),
  ).toMatchObject({ spawnedAgentName: 'ada' })
  // Neither path has a part below /root, so the titles stay whole.
  for (const title of ['/rooted/x', '/root'])
    expect(buildAgentTaskCardModel({ update: { ...codex, title } }).title).toBe(title)
})

test('of several records of a run the newest counts, the later one of two as new', () => {
  // The empty alias must not become a key of the index.
  const run = (status: string, updatedAt: number) => ({
    status,
    updatedAt,
    parentToolUseId: 'p',
    identityAliases: ['a', ''],
  })
  // The record with "queued" has the latest time but no known status and is passed over. Of the
  // two with time 2 the second wins, and the older "running" changes nothing although it comes
  // after them.
  const index = buildSubagentRunStatusIndex([
    run('completed', 2),
    run('failed', 2),
    run('running', 1),
    run('queued', 9),
  ])
  expect([...index]).toEqual([
    ['p', 'failed'],
    ['a', 'failed'],
  ])
})
