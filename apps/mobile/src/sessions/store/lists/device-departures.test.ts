/*
 * Checks what is left of sessions when a computer goes offline, is removed, or the account
 * changes. Going offline keeps lists and rows but ends whatever looked alive; removal also takes
 * the rows that the computer was writing. The last two tests cover the full reset, once by
 * searching the parts for leftover text and once through the shared store that follows the
 * signed-in owner.
 */
import { afterEach, expect, test } from 'vitest'
import { setMobileAuthOwner } from '@/auth/auth-owner'
import { ManualClock } from '@/lib/manual-clock'
import { applyRemotePush } from '../activity/push-handling'
import { remoteSessionStore } from '../remote-session-store'
import { createSessionParts } from '../session-parts'
import { createTestStore, row, rows, session } from '../store-fixtures'

// The owner is module state and outlives a test, so it is put back for the next one.
afterEach(() => setMobileAuthOwner(null))

test('a computer that goes away leaves lists and messages, and nothing that seems to go on', async () => {
  const { store, clock, push, event, say, ids } = createTestStore()
  store.setMessages('s', rows(1, 2))
  event({ type: 'status', data: { isRunning: true } })
  event({ type: 'error', data: { message: 'broken' } })
  push('local-db:sessions:activity', { phase: 'running' })
  store.setPendingInteractions('s', [{ request: { kind: 'permission', requestId: 'a' } }])
  // The clock does not move before the computer goes, so this text has had no time to pass by
  // itself.
  say('Half', 'answer')
  store.markDevicesOffline(['desk'])
  // The unfinished answer is kept as a row; the next check makes sure that it no longer counts as
  // streaming.
  expect(ids()).toEqual(['r1', 'r2', 'answer'])
  expect(store.getMessages('s').some(({ agentMeta }) => agentMeta?.isStreaming)).toBe(false)
  expect(store.getSessions()).toHaveLength(1)
  // The run is over, but the error that it met is still there to be read.
  expect(store.getSessionRunStatus('s')).toMatchObject({ isRunning: false, terminalError: { message: 'broken' } })
  expect([store.getSessionLiveActivity('s'), store.getPendingInteractions('s')]).toEqual([null, []])
  // Lets any timer left from the streaming run out; none may remain or start another.
  await clock.advance(100)
  expect(clock.pending).toBe(0)
})

test('removing a computer takes only the rows that it was writing from a session that another one streams', async () => {
  const { store, clock, say, ids } = createTestStore()
  store.setMessages('s', rows(1))
  say('Mine', 'a')
  await clock.advance(100)
  // 'desk' lists the session while 'other' streams into it as well, which is the case that removal
  // has to tell apart.
  say('Theirs', 'b', 'other')
  await clock.advance(100)
  store.removeDevice('desk')
  // Row 'a' goes with its writer and the session leaves the list. 'r1' and 'b' stay, since 'other'
  // is still writing.
  expect([store.getSessions(), ids()]).toEqual([[], ['r1', 'b']])
  const epoch = store.captureDeviceSessionListMutationEpoch('other')
  store.removeDevice('other')
  // With 'other' gone too, no list has the session and nobody streams it, so its whole state is
  // dropped, 'r1' included.
  expect(ids()).toEqual([])
  // Removal moves the epoch on, so a list asked for earlier can be told from a current one.
  expect(store.isDeviceSessionListMutationEpochCurrent('other', epoch)).toBe(false)
})

/** Every text that can be reached from a value, through maps, sets and records. */
function textsIn(root: unknown): string[] {
  // The parts refer to one another, so the walk would never end without this set. It also collects
  // the strings that are returned at the end.
  const seen = new Set<unknown>()
  const left = [root]
  while (left.length > 0) {
    const value = left.pop()
    if (seen.has(value)) continue
    seen.add(value)
    // Spreading a map gives pairs and `flat` opens them, so keys are searched as well as values.
    if (value instanceof Map || value instanceof Set) left.push(...[...value].flat())
    else if (typeof value === 'object' && value !== null) left.push(...Object.values(value))
  }
  return [...seen].filter((value) => typeof value === 'string')
}

test('after a reset no part holds anything of a session', () => {
  const parts = createSessionParts({ clock: new ManualClock() })
  const push = (channel: string, payload: object) =>
    applyRemotePush(parts, 'secret-desk', channel, { sessionId: 'secret', ...payload })
  // 'secret' is put into ids, names and texts alike, so one search finds a leftover of any of
  // them.
  const event = (data: object) => push('tamber:event', { event: data, persistId: 'secret-row' })
  const request = { kind: 'ask_user_question', delivery: 'async', requestId: 'secret' }
  parts.directory.setDeviceIdentity([{ deviceId: 'secret-desk', name: 'secret' }])
  parts.lists.setDeviceSessions('secret-desk', 'secret', [session('secret')])
  parts.lists.setPendingTitlePreview('secret', 'secret')
  parts.worktrees.setNewTamberWorktreePreference('secret-desk', true)
  parts.windows.markSessionMessagesSynced('secret', session('secret'))
  parts.goals.setGoalStatus('secret', {})
  parts.interactions.setPendingInteractions('secret', [{ request }], { deviceId: 'secret-desk' })
  parts.questions.protectAsyncQuestion('secret', { request })
  parts.interactions.beginOptimisticInteractionDismiss('secret', 'secret')
  parts.projections.setInputProjection('secret', { error: 'secret' })
  push('local-db:messages:created', { message: row(1) })
  push('local-db:messages:deleted', { ids: ['secret'], clientIds: [] })
  push('local-db:sessions:activity', { phase: 'running' })
  event({ type: 'status', data: { isRunning: true } })
  event({ type: 'agent_task', data: { taskId: 'secret' } })
  event({ type: 'plan', data: { toolUseId: 'secret', content: {} } })
  event({ type: 'text', data: { text: 'secret', isFinal: false } })
  parts.removal.invalidateHistory('secret')
  // This flushes the text received so far. The event after it leaves new text waiting, so the
  // reset also has to deal with a buffer in use.
  parts.departures.noteLiveStreamInterrupted()
  event({ type: 'text', data: { text: 'secret', isFinal: false } })
  // Proves that the search does find the planted texts; without this the empty result below would
  // mean nothing.
  expect(textsIn(parts).filter((text) => text.includes('secret'))).not.toEqual([])
  parts.departures.clear()
  expect(textsIn(parts).filter((text) => text.includes('secret'))).toEqual([])
})

test('another account finds nothing of the last one', () => {
  const store = remoteSessionStore
  setMobileAuthOwner('anna')
  store.setDeviceIdentity([{ deviceId: 'desk', name: 'Desk' }])
  store.setDeviceSessions('desk', 'Desk', [session('s', { preview: 'secret' })])
  store.setMessages('s', rows(1))
  store.setGoalStatus('s', { objective: 'secret' })
  store.setPendingInteractions('s', [{ request: { kind: 'permission', requestId: 'a' } }])
  store.setInputProjection('s', { error: 'secret' })
  // This and the epoch are taken under the first account and used after the switch, like a request
  // whose answer comes late.
  const authority = store.enterSessionMessageDetail('s')
  const epoch = store.captureDeviceSessionListMutationEpoch('desk')
  let heard = 0
  const unsubscribe = store.subscribe(() => heard++)
  setMobileAuthOwner('bert')
  unsubscribe()
  // The listener outlives the switch and hears of it once, not once for each part that is emptied.
  expect(heard).toBe(1)
  expect([
    store.getSessions(),
    store.getHomeSessions(),
    store.getDeviceIdentity(),
    store.getMessages('s'),
    store.getPendingInteractions('s'),
  ]).toEqual([[], [], [], [], []])
  expect([store.getGoalStatus('s'), store.getInputProjection('s').error]).toEqual([null, null])
  // Nor does an answer that was asked for before bring anything back.
  expect(store.setLatestMessageWindow('s', [row(1)], { authority })).toBe(false)
  // The same holds for lists: the epoch captured for 'desk' is no longer current.
  expect(store.isDeviceSessionListMutationEpochCurrent('desk', epoch)).toBe(false)
})
