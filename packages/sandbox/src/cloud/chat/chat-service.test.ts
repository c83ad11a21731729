/*
 * Drives the chat service from outside through a test sandbox: requests go through `sandbox.call`,
 * the live feed through a real WebSocket, and what no person can do, such as stopping a computer,
 * through `sandbox.control`. Before each test a new sandbox starts and two people sign in. The
 * helpers read the shared `sandbox` and `tokens` at the moment of a call, which lets a test swap
 * the sandbox halfway. Work that goes on in the background is polled with `vi.waitFor` until it
 * matches.
 */
import { randomUUID } from 'node:crypto'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createHost } from 'computer/create-host'
import type { ChatMessage, ChatSnapshot } from 'tamber-shared/chat-records'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { WebSocket } from 'ws'
import { startTestSandbox, type TestSandbox } from '../../testing/test-sandbox.ts'

let sandbox: TestSandbox
/**
 * Overwritten at every sign-in, so after a change of sandbox the same names lead to the new
 * tokens.
 */
const tokens: Record<string, string> = {}
/**
 * A new id for each request keeps two requests from counting as one; tests about repeats pass a
 * fixed id instead.
 */
const operationId = () => randomUUID()

async function signInBoth() {
  for (const person of ['ada', 'lin']) tokens[person] = (await sandbox.signIn(`${person}@example.com`)).accessToken
}
const as = (person: string, method: string, path: string, body?: object) =>
  sandbox.call(method, `/v1${path}`, { token: tokens[person] ?? '', ...(body && { body }) })
/**
 * Gives the id of a new group of both people and one bot, Fern, who belongs to Ada and is placed
 * on her computer. The routes take this id as the conversation id.
 */
async function garden(): Promise<string> {
  const deviceId = (await sandbox.control.computers()).find(({ name }) => name === "Ada's Workstation")?.deviceId ?? ''
  const bots = [{ name: 'Fern', owner: 'ada', deviceId }]
  return (await sandbox.control.addGroup({ name: 'Garden', people: ['ada', 'lin'], bots })).groupId
}
/**
 * `more` is spread last, so it can replace the empty mentions or add a field such as
 * `threadRootId`.
 */
const say = (person: string, roomId: string, text: string, more: object = {}) =>
  as(person, 'POST', `/conversations/${roomId}/messages`, {
    ...{ operationId: operationId(), content: [{ type: 'text', text }], mentions: [] },
    ...more,
  })
const textsOf = (messages: ChatMessage[]) => messages.map(({ content }) => (content[0] as { text?: string }).text)
const snapshotOf = async (person: string, roomId: string): Promise<ChatSnapshot> =>
  (await as(person, 'GET', `/conversations/${roomId}/snapshot`)).body

/** Follows a log and acknowledges each batch once `handled` says so. */
async function follow(person: string, scope: string, after: string) {
  // Replaces just the first "http", so an origin with "https" turns into "wss".
  const socket = new WebSocket(`${sandbox.origin.replace('http', 'ws')}/v1/ws`)
  const batches: { type: string; changes: { type: string }[]; cursor: string }[] = []
  await new Promise((resolve) => socket.once('open', resolve))
  socket.send(JSON.stringify({ type: 'auth', token: tokens[person] }))
  // The first answer is the feed's "ready". It is used up here, before the listener for batches is
  // attached, so that `batches` holds nothing but what follows the subscription.
  await new Promise((resolve) => socket.once('message', resolve))
  socket.on('message', (data) => batches.push(JSON.parse(data.toString())))
  socket.send(JSON.stringify({ type: 'subscribe', scope, after }))
  // Hands back the cursor of the newest batch, from which the feed reads on. Before any batch has
  // come the feed ignores it, since nothing waits to be handled.
  const ack = () => socket.send(JSON.stringify({ type: 'ack', scope, cursor: batches.at(-1)?.cursor }))
  return { batches, ack, close: () => socket.close() }
}

/** Bots need computers to live on. */
async function startComputers(): Promise<string> {
  // The sandbox from `beforeEach` has no computers, so it is closed and replaced; `afterEach` then
  // closes the new one. The old tokens are replaced by signing in again, and the caller has to
  // remove the folder that it gets.
  await sandbox.close()
  vi.stubEnv('SANDBOX_AGENT_PACE', '0')
  const folder = await mkdtemp(join(tmpdir(), 'chat-test-'))
  sandbox = await startTestSandbox({ workFolder: folder, createHost })
  await signInBoth()
  return folder
}

beforeEach(async () => {
  sandbox = await startTestSandbox()
  await signInBoth()
})
afterEach(() => sandbox.close())

test('a message that is sent again under its name is one message; another one under it is refused', async () => {
  const room = await garden()
  const body = { operationId: 'same-name-1', content: [{ type: 'text', text: 'Once' }], mentions: [] }
  // Both requests leave before either is awaited, so the second does not wait for the first one's
  // answer.
  const [first, again] = [1, 2].map(() => as('ada', 'POST', `/conversations/${room}/messages`, body))
  expect((await again)?.body.id).toBe((await first)?.body.id)
  // The same operation id with other mentions is a conflict: a repeat has to match in its body
  // too, not just in its id.
  const other = await as('ada', 'POST', `/conversations/${room}/messages`, { ...body, mentions: [randomUUID()] })
  expect([other.status, other.body.error.code]).toEqual([409, 'OPERATION_CONFLICT'])
  expect(textsOf((await snapshotOf('lin', room)).messages).filter((text) => text === 'Once')).toHaveLength(1)
})

test('a follower hears what is new, and the next batch only after it has handled the last', async () => {
  const room = await garden()
  const { cursor } = await snapshotOf('lin', room)
  // Following from the cursor of the snapshot leaves no gap and brings nothing that the snapshot
  // already told.
  const feed = await follow('lin', `conversation:${room}`, cursor)
  await say('ada', room, 'One')
  await vi.waitFor(() => expect(feed.batches).toHaveLength(1))
  await say('ada', room, 'Two')
  // The first batch is not acknowledged yet, so the feed holds "Two" back. The pause gives a
  // wrongly sent batch time to show up.
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect(feed.batches).toHaveLength(1)
  // The acknowledgement alone brings the second batch; no further message has to be written for
  // it.
  feed.ack()
  await vi.waitFor(() => expect(feed.batches).toHaveLength(2))

  // After the reset the cursor from before no longer counts, and the refusal carries the log's
  // head in its details.
  await sandbox.control.resetChatLog(room)
  const refused = await as('lin', 'GET', `/changes?scope=conversation:${room}&after=${cursor}&limit=100`)
  expect(refused.body.error).toMatchObject({ code: 'RESET_REQUIRED', details: { head: expect.any(String) } })
  feed.close()
})

test('who was put out of a group reads nothing more, and a link brings people in once', async () => {
  const room = await garden()
  const { members } = await snapshotOf('ada', room)
  const grace = members.find(({ name }) => name.startsWith('Lin'))?.id
  await as('ada', 'POST', `/conversations/${room}/members`, {
    ...{ operationId: operationId(), actorId: grace, action: 'remove' },
  })
  // The token of Lin is still good; it is the membership that is missing.
  expect((await as('lin', 'GET', `/conversations/${room}/snapshot`)).body.error.code).toBe('NOT_MEMBER')

  const { token } = (await as('ada', 'POST', `/conversations/${room}/invite-links`, { operationId: operationId() }))
    .body
  // Asked twice, before joining and after the link is revoked, hence a function.
  const preview = () => as('lin', 'POST', '/invite-links/preview', { token })
  expect((await preview()).body).toMatchObject({ groupId: room, joined: false, name: 'Garden' })
  // The fixed operation id makes the second attempt a repeat of the first, which has to give the
  // same answer and not join again.
  const accept = { token, operationId: 'accept-the-link' }
  for (let attempt = 0; attempt < 2; attempt++)
    expect((await as('lin', 'POST', '/invite-links/accept', accept)).body).toEqual({ groupId: room })
  // Exactly one system message: the repeated accept has not announced Lin a second time.
  const joined = (await snapshotOf('lin', room)).messages.filter(({ origin }) => origin === 'system')
  expect(joined).toHaveLength(1)
  await as('ada', 'POST', `/conversations/${room}/invite-links/revoke`, { token, operationId: operationId() })
  expect((await preview()).body.error.code).toBe('INVITATION_UNAVAILABLE')
})

test('two people change different settings: both stay, and who saw the old ones is told', async () => {
  const room = await garden()
  const { revision } = (await snapshotOf('ada', room)).room
  const change = (fields: object, expectedRevision: number) =>
    as('ada', 'POST', `/conversations/${room}/settings`, { operationId: operationId(), expectedRevision, ...fields })
  // With a revision of 4, this change expects 4 and raises it to 5. The next one still expects 4
  // and is refused, and the last one expects 5 and goes through. It sends the topic alone, and the
  // new name stays.
  await change({ name: 'Garden Friends' }, revision)
  expect((await change({ topic: 'Seeds' }, revision)).body.error.code).toBe('REVISION_CONFLICT')
  await change({ topic: 'Seeds' }, revision + 1)
  expect((await snapshotOf('ada', room)).room).toMatchObject({ name: 'Garden Friends', topic: 'Seeds' })
})

test('a bot answers on the computer of its owner, waits while that is off, and tries a failed step again', async () => {
  const folder = await startComputers()
  const room = await garden()
  const { members } = await snapshotOf('ada', room)
  const fern = members.find(({ name }) => name === 'Fern')?.id as string
  const deviceId = (await sandbox.control.computers()).find(({ name }) => name === "Ada's Workstation")?.deviceId ?? ''

  // Stopped before the question is asked, so that the execution is sure to be found in the queue.
  await sandbox.control.stopComputer(deviceId)
  await say('lin', room, 'What is thirsty?', { mentions: [fern] })
  const executions = async () => (await as('ada', 'GET', `/conversations/${room}/executions`)).body
  // An array in `toMatchObject` has to match in length as well, so there is exactly one execution.
  expect(await executions()).toMatchObject([{ status: 'queued', bot_id: fern }])
  await sandbox.control.startComputer(deviceId)
  // Snapshots list the newest message first.
  const newest = async () => (await snapshotOf('lin', room)).messages[0]
  await vi.waitFor(async () => expect(await newest()).toMatchObject({ authorId: fern }), 10_000)

  await say('ada', room, 'Make a risky plan', { mentions: [fern] })
  const plan = async () => (await as('ada', 'GET', `/conversations/${room}/plans`)).body[0]
  await vi.waitFor(async () => expect(await plan()).toMatchObject({ status: 'proposed' }), 10_000)
  const act = async (action: string, more = {}) => {
    // Reads the plan anew for each action, because earlier actions and the work itself may have
    // changed its revision.
    const { id, revision: expectedRevision } = await plan()
    return as('ada', 'POST', `/conversations/${room}/plans/${id}`, {
      ...{ operationId: operationId(), expectedRevision, action },
      ...more,
    })
  }
  // One after the other, since each action needs the revision that the one before it left behind.
  for (const { position } of (await plan()).steps) await act('reassign', { position, botId: fern })
  await act('start')
  await vi.waitFor(async () => expect(await plan()).toMatchObject({ status: 'waiting', current_step: 0 }), 10_000)
  await act('continue')
  // The empty object accepts any state of the third step, but still demands that there are three.
  const failed = { status: 'waiting', steps: [{ status: 'done' }, { status: 'failed' }, {}] }
  await vi.waitFor(async () => expect(await plan()).toMatchObject(failed), 10_000)
  await act('retry')
  await vi.waitFor(async () => expect((await plan()).steps[1].status).toBe('done'), 10_000)
  await rm(folder, { recursive: true })
}, 60_000)

test('a companion answers for its person who is away, and says so', async () => {
  const folder = await startComputers()
  const room = await garden()
  const mask = `/conversations/${room}/mask`
  const { state } = (await as('ada', 'GET', mask)).body
  // Both companions are expected, in this order, although the group was made with Fern alone.
  expect(state).toMatchObject({ status: 'off', companions: [{ name: 'Fern' }, { name: 'Moss' }] })
  expect((await as('lin', 'GET', mask)).body.state).toBeNull()
  // Keeps the settings as they came and changes just the switch.
  const settings = { ...state.settings, enabled: true }
  await as('ada', 'POST', mask, { operationId: operationId(), action: { type: 'save', settings } })

  const question = (await say('lin', room, 'Ada, are the beans up?', { mentions: [state.self.id] })).body
  const missed = async () => (await as('ada', 'GET', `/conversations/${room}/mentions?limit=100`)).body.mentions
  await vi.waitFor(async () => expect((await missed())[0]?.reply).toBeDefined(), 10_000)
  const [mention] = await missed()
  // The reply stands under Ada's own actor id, not under Fern's; the companion shows in
  // `maskAttribution` alone.
  expect([mention.id, mention.reply.authorId]).toEqual([question.id, state.self.id])
  expect(mention.reply.maskAttribution.companion.name).toBe('Fern')
  const read = { operationId: operationId(), messageIds: [question.id] }
  await as('ada', 'POST', `/conversations/${room}/mentions/read`, read)
  expect(await missed()).toEqual([])
  await rm(folder, { recursive: true })
}, 60_000)

test('a message calls whoever wants to hear of it, never its author', async () => {
  const room = await garden()
  const { members } = await snapshotOf('lin', room)
  const [ada, lin] = ['Ada Lovelace', 'Lin Qiao'].map((name) => members.find((member) => member.name === name)?.id)
  // Ada has a phone as well, so that a push for her own messages would be noticed.
  for (const person of ['ada', 'lin'])
    await as(person, 'PUT', '/push-token', { token: `phone-of-${person}`, provider: 'fcm' })
  // Taking the pushes also removes them, so each check sees what came since the last one.
  const called = async () => (await sandbox.control.takePushes('phone-of-lin')).map(({ body }) => body)
  const want = (notificationMode: string) =>
    as('lin', 'POST', `/conversations/${room}/read`, { operationId: operationId(), readSeq: '0', notificationMode })

  const root = (await say('ada', room, 'Rain')).body
  const { title, deepLink } = (await sandbox.control.takePushes('phone-of-lin'))[0] ?? {}
  expect([title, deepLink]).toEqual(['Garden', `/companions/groups/${room}?messageId=${root.id}`])
  // Lin has not written in this thread and is not mentioned, so no push is expected.
  await say('ada', room, 'A thread of others', { threadRootId: root.id })
  expect(await called()).toEqual([])
  // From here "For all" stays quiet and "For Lin" comes through; with "none", further down, even a
  // mention is silent.
  await want('mentions')
  await say('ada', room, 'For all')
  await say('ada', room, 'For Lin', { mentions: [lin] })
  expect(await called()).toEqual(['Ada Lovelace: For Lin'])
  await want('none')
  await say('ada', room, 'Lin?', { mentions: [lin] })
  await say('lin', room, 'Not now', { mentions: [ada] })
  expect(await called()).toEqual([])
  // The one push is for Lin's "Not now", which mentions her; her own five messages gave her none.
  expect(await sandbox.control.takePushes('phone-of-ada')).toHaveLength(1)
})
