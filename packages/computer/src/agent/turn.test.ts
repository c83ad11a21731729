/*
 * Drives a computer through its test phone and checks what phones learn of a turn: the order of
 * pushes, consent, steering, joining midway and a restart. Each test gets a fresh computer and a
 * phone that follows one known session. A test enqueues a message, waits for a certain push
 * instead of a fixed time, and then compares pushes with stored rows.
 */
import { randomUUID } from 'node:crypto'
import { isRecord, type PlainRecord } from 'tamber-shared/is-record'
import type { MessageRow, SessionRecord } from 'tamber-shared/records'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { startComputer, type TestComputer } from '../testing/test-phone.ts'

let computer: TestComputer
let session: SessionRecord
beforeEach(async () => {
  computer = startComputer({ agentPace: 1 })
  const { phone } = computer
  await phone.open()
  const sessions = await phone.invoke<SessionRecord[]>('local-db:sessions:list')
  session = sessions.find(({ title }) => title === 'Add a reminder for the basil') as SessionRecord
  // Comes last, because the topic contains the id of the session found above.
  await follow()
})
afterEach(() => computer.end())

/**
 * Tests that open the phone anew call this again before they rely on the session's pushes.
 */
const follow = () => computer.phone.invoke('device-link:subscribe', { topics: ['sessions', `session:${session.id}`] })
const write = (text: string) =>
  computer.phone.invoke('tamber:input:enqueue', session.id, { clientId: randomUUID(), text }, { sendAtMs: 1 })
/**
 * A push without an event reads as an empty record, so these helpers can be tried on pushes of
 * other kinds.
 */
const eventOf = (payload: PlainRecord) => (isRecord(payload.event) ? payload.event : {})
const dataOf = (payload: PlainRecord) => eventOf(payload).data as PlainRecord
/**
 * The type is compared before `dataOf` is read, since a push without an event has no data and
 * reading `isRunning` from it would throw.
 */
const ended = () =>
  computer.phone.pushed(
    ({ payload }) =>
      payload.sessionId === session.id && eventOf(payload).type === 'status' && dataOf(payload).isRunning === false,
  )
/**
 * The list comes newest first. Reversed, it has the latest row at `-1`, where the tests look for
 * the answer.
 */
const rows = async () =>
  (await computer.phone.invoke<MessageRow[]>('local-db:messages:list', session.id, { limit: 50 })).reverse()

/** A push of the session in a few words; null for what may come at any time. */
function nameOf({ channel, payload }: { channel: string; payload: unknown }): string | null {
  const record = payload as PlainRecord
  if (record.sessionId !== session.id) return null
  const patch = record.patch as PlainRecord | undefined
  // The end is looked at before the start, so a patch that carries both times counts as `ended`.
  if (channel === 'local-db:sessions:patched')
    return patch?.lastTurnEndedAt ? 'patched: ended' : patch?.activeTurnStartedAt ? 'patched: started' : 'patched'
  if (channel === 'local-db:messages:created') {
    // `turnCompleted` tells the closing answer from other assistant rows; `Turn.say` adds it to
    // the last message.
    const { role, agentMeta } = record.message as MessageRow
    return agentMeta?.turnCompleted ? 'row: answer' : `row: ${role}`
  }
  const { type } = eventOf(record)
  if (type === 'status') return `status: ${dataOf(record).status}`
  return type === 'text' ? 'text' : null
}

test('a turn is told in the order that phones build on', async () => {
  await write('Look for `fern`')
  await ended()
  const names = computer.phone.pushes.map(nameOf).filter((name) => name !== null)
  // Neighbours of the same name are folded into one, because the number of text pieces does not
  // matter here: `text`, `text`, `row: answer` becomes `text`, `row: answer`.
  expect(names.filter((name, at) => name !== names[at - 1])).toEqual([
    'row: user',
    'status: Running',
    'patched: started',
    'row: thinking',
    'row: tool_use',
    'row: tool_result',
    'row: tool_use',
    'row: tool_result',
    'text',
    'row: answer',
    'patched: ended',
    'status: Done',
  ])
  const texts = computer.phone.pushes
    .map(({ payload }) => payload as PlainRecord)
    .filter((p) => eventOf(p).type === 'text')
  const answer = (await rows()).at(-1)
  // The pieces joined must equal the stored answer, and their one `persistId` must be its row's
  // id, so that a phone can match the stream with the row.
  expect(texts.map((payload) => dataOf(payload).text).join('')).toBe(answer?.content)
  expect(new Set(texts.map(({ persistId }) => persistId))).toEqual(new Set([answer?.id]))
})

test.each([
  ['allow', { behavior: 'allow' }, /All tests pass/],
  ['deny', { behavior: 'deny', reason: 'User denied' }, /did not run through/],
])('a command waits for the user: %s', async (_, decision, answer) => {
  await write('Please run the tests')
  const asked = await computer.phone.pushed(({ payload }) => eventOf(payload).type === 'interaction_request')
  const { requestId } = dataOf(asked).request as PlainRecord
  // No call may be in the history before the user has decided: `useWithConsent` asks first and
  // writes the `tool_use` row afterwards.
  expect((await rows()).some(({ content }) => isRecord(content) && content.toolName === 'Bash')).toBe(false)

  const anything = [{ type: 'addRules', rules: [{ toolName: 'Bash' }], behavior: 'allow', destination: 'session' }]
  const greedy = { kind: 'permission', behavior: 'allow', permissionUpdates: anything }
  const resolve = (choice: object) => computer.phone.invoke('tamber:resolve-interaction', requestId, choice)
  // A rule for the whole of Bash is wider than the one suggested, so the choice is rejected. The
  // question stays open, as the next choice is still accepted.
  await expect(resolve(greedy)).rejects.toMatchObject({ code: 'INVALID_REQUEST' })

  const choice = { kind: 'permission', ...decision }
  expect(await resolve(choice)).toEqual({ accepted: true })
  // Sending the same decision twice is accepted twice, so a phone may repeat it when a reply was
  // lost. A different decision after that is not accepted.
  expect(await resolve(choice)).toEqual({ accepted: true })
  expect(await resolve({ kind: 'permission', behavior: 'deny', reason: 'Too late' })).toEqual({ accepted: false })
  await ended()
  // A denial ends in an answer too: it reaches the scene as a failed outcome, which is told as
  // tests that did not run through.
  expect((await rows()).at(-1)?.content).toMatch(answer)
})

test('new words turn the agent at work to something else within the same turn', async () => {
  await write('Please run the tests')
  await computer.phone.pushed(({ payload }) => eventOf(payload).type === 'interaction_request')
  const input = { clientId: 'steered', text: 'Better look for the cactus' }
  expect(await computer.phone.invoke('tamber:input:steer', session.id, input, {})).toBe(true)
  await ended()
  const all = await rows()
  expect(all.find(({ clientId }) => clientId === 'steered')?.agentMeta).toMatchObject({ delivery: 'steer' })
  expect(all.at(-1)?.content).toMatch(/cactus/)
  // The question about the first command must not outlive the change to the new words.
  expect(await computer.phone.invoke('tamber:get-pending-interactions', session.id)).toEqual([])
})

test('whoever joins in the middle of an answer gets what was said before', async () => {
  await write('A slow answer, please')
  await computer.phone.pushed(({ payload }) => eventOf(payload).type === 'text')
  // Opening again with the snapshot capability makes the phone a latecomer that needs the text
  // said so far.
  await computer.phone.open(['reliable-transport-v1', 'session-text-snapshot-v1'])
  await follow()
  const { event, persistId } = await computer.phone.pushed(({ channel }) => channel === 'tamber:session-sync')
  await ended()
  const row = (await rows()).find(({ id }) => id === persistId)
  expect((event as PlainRecord).data).toMatchObject({ isFullText: true, isFinal: false })
  // The snapshot was taken midway, so it has to be a beginning of the finished row, not equal to
  // it.
  expect(String(row?.content).startsWith(dataOf({ event }).text as string)).toBe(true)
})

test('a turn that the end of the program cut off does not look as if it went on', async () => {
  await write('Please run the tests')
  await computer.phone.pushed(({ payload }) => eventOf(payload).type === 'interaction_request')
  await computer.restart()
  await computer.phone.open()
  // The restart came while a question was open, so the history has to say that the turn was
  // interrupted.
  expect((await rows()).at(-1)).toMatchObject({ role: 'error', content: { reason: 'app-exit-interrupted' } })
  expect(await computer.phone.invoke('tamber:get-pending-interactions', session.id)).toEqual([])
  const { sessions } = await computer.phone.invoke<{ sessions: PlainRecord[] }>('tamber:list-active')
  // The session may be missing from the active list, which counts as not running.
  expect(sessions.find(({ sessionId }) => sessionId === session.id)?.isTurnRunning ?? false).toBe(false)
  await follow()
  // The session must still take new messages and complete a turn after the interruption.
  await write('Where were we?')
  await ended()
  expect((await rows()).at(-1)?.agentMeta).toMatchObject({ turnCompleted: true })
})
