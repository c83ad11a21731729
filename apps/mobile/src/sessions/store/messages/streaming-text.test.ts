/*
 * Exercises how streamed assistant text becomes rows in the session store and how stored rows then
 * take over. Each test builds its own store, feeds it host messages, and reads the rows back
 * through getMessages. Small pieces of text wait for a timer, so most steps advance a manual clock
 * before looking. Where a test looks without advancing, it relies on a snapshot being merged at
 * once, or on another push bringing the waiting text in first.
 */
import { expect, test } from 'vitest'
import { ManualClock } from '@/lib/manual-clock'
import { at, createTestStore, row, rows, session } from '../store-fixtures'

const user = (number: number) => row(number, { role: 'user' })
type Store = ReturnType<typeof createTestStore>['store']
/**
 * User rows become a question mark, so that an expectation shows their place without depending on
 * their content.
 */
const shown = (store: Store) => store.getMessages('s').map(({ role, content }) => (role === 'user' ? '?' : content))

test('text streamed before its row comes is shown once, in whichever order the two arrive', async () => {
  // The id and clientId equal the name the stream is given below, which lets either arrival find
  // the other as the same message.
  const finished = row(3, { id: 'a', clientId: 'a', content: 'Hello' })
  for (const rowFirst of [false, true]) {
    const { store, clock, push, say } = createTestStore()
    store.setMessages('s', [user(1)])
    say('Hel', 'a')
    if (rowFirst) push('local-db:messages:created', { message: finished })
    // When the row came first, this piece meets a finished row with an id and must be dropped:
    // "Hello" already contains it.
    say('lo', 'a')
    await clock.advance(100)
    expect(shown(store)).toEqual(['?', 'Hello'])
    push('local-db:messages:created', { message: finished })
    // The receipt is stamped by the store, so only its presence is checked. The rest must equal
    // the host's row, which a leftover streaming mark would break.
    expect(store.getMessages('s').at(-1)).toEqual({ ...finished, cacheReceipt: expect.anything() })
    expect(store.getMessages('s')).toHaveLength(2)
    // No flush timer may outlive the text it was set for.
    expect(clock.pending).toBe(0)
  }
})

test('an answer without a name gives way to its finished row, also when the phone came in the middle', async () => {
  for (const arrive of ['page', 'push'] as const) {
    const { store, clock, push, say } = createTestStore()
    // The older answer has exactly the text that will be heard, "lo there". It must survive, so
    // equal text alone cannot decide which row gives way.
    store.setMessages('s', [row(1, { content: 'lo there' }), user(2)])
    say('lo')
    say(' there')
    await clock.advance(100)
    // The phone heard only the tail, so the finished text is longer than the streamed one and
    // shares no name with it.
    const finished = row(3, { content: 'Hello there' })
    if (arrive === 'page') store.setLatestMessageWindow('s', [user(2), finished])
    else push('local-db:messages:created', { message: finished })
    expect(shown(store)).toEqual(['lo there', '?', 'Hello there'])
    // Further unnamed text must begin a new row, not grow the one that has just been finished.
    say('Next')
    await clock.advance(100)
    expect(shown(store)).toEqual(['lo there', '?', 'Hello there', 'Next'])
  }
})

test('when the host names a stream, the row that the phone had begun goes on under that name', async () => {
  const { store, clock, say, ids } = createTestStore()
  say('One ')
  await clock.advance(100)
  say('two', 'a')
  await clock.advance(100)
  // One id proves that the unnamed row was taken over by the name; a second row would have split
  // the text.
  expect([ids(), shown(store)]).toEqual([['a'], ['One two']])
})

test('two messages sent quickly: each answer moves behind its own when they arrive', async () => {
  const { store, clock, event, push, say } = createTestStore()
  const running = (isRunning: boolean) => event({ type: 'status', data: { isRunning } })
  running(true)
  say('first answer', 'a')
  await clock.advance(100)
  // Going idle and running again separates the two turns, so the second text does not continue the
  // first.
  running(false)
  running(true)
  say('second answer', 'b')
  await clock.advance(100)
  // Both answers are on screen before either question, so their places are provisional until the
  // user rows arrive.
  store.applySessionPatch('desk', 's', { userSendAt: at(5) })
  push('local-db:messages:created', { message: row(2, { role: 'user', content: 'one' }) })
  push('local-db:messages:created', { message: row(5, { role: 'user', content: 'two' }) })
  expect(store.getMessages('s').map(({ content }) => content)).toEqual(['one', 'first answer', 'two', 'second answer'])
})

test('a snapshot replaces what was heard so far, unless it is older or was cut', () => {
  const { store, event } = createTestStore()
  const snapshot = (text: string, cut = false) =>
    event(
      { type: 'text', __deviceLinkTruncated: cut, data: { text, isFinal: false, isFullText: true } },
      { persistId: 'a' },
    )
  snapshot('Hello there')
  // "Hello" is the beginning of what is held, so it counts as overtaken and changes nothing.
  snapshot('Hello')
  snapshot('Hello there, all', true)
  expect(shown(store)).toEqual(['Hello there'])
  // The same text as the cut one before, now whole, is accepted.
  snapshot('Hello there, all')
  expect(shown(store)).toEqual(['Hello there, all'])
})

test('a sync of which the text was cut still makes the phone read the history again', () => {
  const { store, push } = createTestStore()
  store.setMessages('s', rows(1, 2))
  store.markSessionMessagesSynced('s', session('s'))
  let heard = 0
  store.subscribe(() => heard++)
  // The mark of a cut sits inside data here, while the test above puts it on the event itself;
  // both places are read.
  const event = { type: 'text', data: { text: 'x', isFinal: false, isFullText: true, __deviceLinkTruncated: true } }
  push('tamber:session-sync', { event, persistId: 'a', resyncRequired: true })
  // The cut text adds no row, yet listeners must hear once that the window is no longer in step.
  expect(heard).toBe(1)
  expect(store.getMessages('s')).toHaveLength(2)
  expect(store.isSessionMessageWindowSynced('s', session('s'))).toBe(false)
  expect(store.getHistoryInvalidation('s')).toBeDefined()
})

test('an answer that a request or a stop interrupts is no longer typing; a compaction ends it too', async () => {
  // The null stands for the compaction, which comes as a stored system row and not as an event.
  const ends = [
    { type: 'interaction_request', data: { request: { kind: 'permission', requestId: 'q' } } },
    { type: 'status', data: { isRunning: false } },
    null,
  ]
  for (const end of ends) {
    const { store, push, event, say } = createTestStore()
    // The clock is not advanced, so "Half" is still waiting when the end comes and must be shown
    // rather than lost.
    say('Half', 'a')
    if (end) event(end)
    else
      push('local-db:messages:created', {
        message: row(9, { role: 'system', agentMeta: { systemCardType: 'compact' } }),
      })
    const [answer] = store.getMessages('s')
    expect(answer).toMatchObject({ content: 'Half' })
    expect(answer?.agentMeta?.isStreaming ?? false).toBe(false)
  }
})

test('rows that come for the list alone are taken only for a session that the sender lists', () => {
  const { store, push, ids } = createTestStore()
  store.setDeviceSessions('other', 'Other', [session('t')])
  const created = (sessionId: string, deviceId: string) =>
    push('local-db:messages:created', { sessionId, listMessage: true, message: row(1) }, deviceId)
  // The first push names a session that its sender does not list, the second one that is in no
  // list.
  created('s', 'other')
  created('unknown', 'desk')
  expect([ids('s'), ids('unknown')]).toEqual([[], []])
  created('s', 'desk')
  expect(ids('s')).toEqual(['r1'])
})

test('a plan that changes while the agent works shows its newest form over the stored row', () => {
  const { store, push, event } = createTestStore()
  const plan = (step: string) => ({ toolUseId: 'call', input: { step } })
  const stored = row(1, { role: 'tool_use', toolUseId: 'call', content: plan('old') })
  push('local-db:messages:created', { message: stored })
  event({ type: 'plan', data: { toolUseId: 'call', content: plan('new') } })
  // The stored row comes again with the old step, and must not undo the newer plan from the event.
  push('local-db:messages:created', { message: stored })
  expect(store.getMessages('s')[0]?.content).toEqual(plan('new'))
})

test('the longer a portion of text takes to draw, the longer the next one is gathered', async () => {
  const clock = new ManualClock()
  let drawnMs = 0
  // Timers stay with the manual clock, while the measured time also includes the pretended
  // drawing.
  const slowClock = Object.assign(Object.create(clock), { monotonic: () => clock.monotonic() + drawnMs })
  const { store, say } = createTestStore({ clock: slowClock })
  store.subscribe(() => {
    // With one notification, a portion seems to take 30 ms, so the next wait is 4 × 30 = 120 ms
    // instead of 40.
    drawnMs += 30
  })
  say('One ')
  await clock.advance(50)
  expect(shown(store)).toEqual(['One '])
  say('two ')
  await clock.advance(50)
  // "two " was queued at 50 and is due at 170. At 100 it is still hidden, so "three" joins the
  // same portion.
  say('three')
  expect(shown(store)).toEqual(['One '])
  await clock.advance(150)
  expect(shown(store)).toEqual(['One two three'])
})
