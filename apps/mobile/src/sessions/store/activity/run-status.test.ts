/*
 * Checks when a session counts as running and what is left of a run once it ends. The tests drive
 * a store through three sources, which are agent events, activity pushes and a computer's answer
 * about its active sessions, and then read the status, the live activity, the pending interactions
 * or the agent tasks. Much of it is about precedence: which source wins when two disagree, and
 * what a new run wipes out.
 */
import { expect, test } from 'vitest'
import { createTestStore, session } from '../store-fixtures'

const ACTIVITY = 'local-db:sessions:activity'
const snapshot = (...sessions: object[]) => ({ format: 'active-sessions-v2', sessions })
const entry = (isTurnRunning: boolean, fields: object = {}) => ({ sessionId: 's', isTurnRunning, ...fields })

test('a new run takes the last one’s error and figures away, however it is heard of', () => {
  const { store, push, event } = createTestStore()
  const begins = [
    () => event({ type: 'status', data: { isRunning: true } }),
    () => push(ACTIVITY, { phase: 'running' }),
    () => store.setActiveSessionSnapshots('desk', snapshot(entry(true))),
  ]
  // Each round first builds a run with an error and 9 tokens and stops it, so that `begin` has
  // something to clear. From the second round on, the session is still running from the round
  // before; the usage event sets the count to 9 again all the same.
  for (const begin of begins) {
    event({ type: 'status', data: { isRunning: true } })
    event({ type: 'usage', data: { outputTokens: 9 } })
    event({ type: 'error', data: { message: 'broken' } })
    event({ type: 'status', data: { isRunning: false } })
    // Stopping clears only what describes a run in progress. The error and the token count stay
    // readable until the next start.
    expect(store.getSessionRunStatus('s')).toMatchObject({ hasTerminalError: true, outputTokens: 9, startedAt: null })
    begin()
    expect(store.getSessionRunStatus('s')).toMatchObject({ isRunning: true, hasTerminalError: false, outputTokens: 0 })
  }
})

test('an error that the agent recovers from ends nothing', () => {
  const { store, event } = createTestStore()
  const isOver = (data: object) => {
    event({ type: 'status', data: { isRunning: true } })
    event({ type: 'error', data })
    // Read while the run is still on, as an error alone does not stop it. The start of the next
    // round clears the error, so no case sees the one before.
    const { hasTerminalError } = store.getSessionRunStatus('s')
    event({ type: 'status', data: { isRunning: false } })
    return hasTerminalError
  }
  // `willRetry` alone makes an error passing, an explicit `isTerminal` outweighs it, and an error
  // that says neither ends the run.
  expect([{ willRetry: true }, { isTerminal: true, willRetry: true }, {}].map(isOver)).toEqual([false, true, true])
})

test('what a computer answered does not undo what its pushes said meanwhile', () => {
  const { store, push } = createTestStore()
  // Taken before the push, as if the computer had been asked first and its answer had come late.
  const epoch = store.captureActiveSessionSnapshotEpoch()
  push(ACTIVITY, { phase: 'needs-interaction', interactionKind: 'permission', attention: true })
  // An empty answer in this format would stop 's', but the push is newer than the epoch and wins.
  store.setActiveSessionSnapshots('desk', snapshot(), epoch)
  expect(store.isSessionRunning('s')).toBe(true)
  // An entry that does name the session must not win either: its idle phase would hide the
  // permission request.
  store.setActiveSessionSnapshots(
    'desk',
    snapshot(entry(true, { activityPhase: 'idle', activityAttention: false })),
    epoch,
  )
  expect(store.getSessionLiveActivity('s')).toMatchObject({ phase: 'needs-interaction', interactionKind: 'permission' })
})

test('a complete answer stops the sessions that it leaves out, the older form does not', () => {
  const { store, push } = createTestStore()
  push(ACTIVITY, { phase: 'running' })
  // A bare array is the older form. It says nothing about sessions that it does not name, so 's'
  // runs on.
  store.setActiveSessionSnapshots('desk', [])
  expect(store.isSessionRunning('s')).toBe(true)
  store.setActiveSessionSnapshots('desk', snapshot())
  expect([store.isSessionRunning('s'), store.getSessionLiveActivity('s')]).toEqual([false, null])
})

// Undefined in the last column means that no activity is shown. A completed run stays visible only
// while it wants attention, and an idle phase with attention leaves the earlier 'running' in
// place.
test.each([
  ['completed', true, 'completed'],
  ['completed', false, undefined],
  ['error', false, undefined],
  ['idle', true, 'running'],
])('after "%s" with attention %s the list shows %s', (phase, attention, left) => {
  const { store, push } = createTestStore()
  push(ACTIVITY, { phase: 'running' })
  push(ACTIVITY, { phase, attention })
  expect(store.getSessionLiveActivity('s')?.phase).toBe(left)
})

test('a computer that lost the session to another one no longer speaks for it', () => {
  const { store, push } = createTestStore()
  push(ACTIVITY, { phase: 'running' })
  store.setPendingInteractions('s', [{ request: { kind: 'permission', requestId: 'a' } }], { deviceId: 'desk' })
  store.batch(() => {
    store.setDeviceSessions('desk', 'Desk', [])
    store.setDeviceSessions('other', 'Other', [session('s')])
  })
  // 'desk' speaks again after 's' has moved to the list of 'other'; neither the run nor request
  // 'b' may be taken from it.
  push(ACTIVITY, { phase: 'running' })
  store.setPendingInteractions('s', [{ request: { kind: 'permission', requestId: 'b' } }], { deviceId: 'desk' })
  // The empty list also shows that request 'a', accepted before the move, is gone.
  expect([store.isSessionRunning('s'), store.getPendingInteractions('s')]).toEqual([false, []])
})

test('of the agents that a finished turn left behind, only workers that go on are known again', () => {
  const { store, event } = createTestStore()
  const task = (taskId: string, provider: string, fields: object = {}) =>
    event({ type: 'agent_task', data: { taskId, provider, ...fields } })
  task('worker', 'codex', { title: 'Look around' })
  task('helper', 'claude-code', { title: 'Help' })
  // The host had not reported a turn so far, so this counts as a new one and sweeps the tasks. The
  // codex worker is set aside, the other one is dropped.
  event({ type: 'status', data: { isRunning: true } })
  expect(store.getAgentTaskUpdates('s').size).toBe(0)
  task('worker', 'codex', { status: 'completed' })
  task('helper', 'claude-code', { status: 'completed' })
  // The worker's second event has no title; 'Look around' comes back from the entry set aside. The
  // helper starts from nothing, hence undefined.
  const titles = [...store.getAgentTaskUpdates('s').values()].map(({ title, status }) => [title, status])
  expect(titles).toEqual([
    ['Look around', 'completed'],
    [undefined, 'completed'],
  ])
})
