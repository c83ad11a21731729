/*
 * Checks which requests are on show after pushes, full reads and the user's own answers arrive in
 * awkward orders. Requests are built with ask, sent in by setPendingInteractions or event, and
 * read back through shown as id plus revision. The later tests cover protected questions, when
 * listeners are told, and what a computer belonging to someone else may say.
 */
import { expect, test } from 'vitest'
import { createTestStore, row } from '../store-fixtures'

/**
 * Without a revision the member is left out altogether, and the fences then count the request as
 * revision -1, older than any numbered round.
 */
const ask = (requestId: string, revision?: number, fields: object = {}) => ({
  request: { kind: 'permission', requestId, ...(revision !== undefined && { revision }), ...fields },
})
type Store = ReturnType<typeof createTestStore>['store']
const shown = (store: Store) =>
  store.getVisiblePendingInteractions('s').map(({ request }) => `${request.requestId}${request.revision ?? ''}`)

test('a settled request does not come back with a late push or read; its next round does', () => {
  const { store, event } = createTestStore()
  store.setPendingInteractions('s', [ask('a', 3), ask('b')])
  // Settling revision 3 sets the fence at 4: revisions 2 and 3 and the form without a number stay
  // hidden, while revision 4 passes.
  event({ type: 'interaction_dismissed', data: { requestId: 'a', revision: 3 } })
  // With no revision to compare, "b" stays hidden for as long as reads go on naming it.
  event({ type: 'interaction_dismissed', data: { requestId: 'b' } })
  for (const late of [ask('a', 2), ask('a'), ask('b')]) event({ type: 'interaction_request', data: late })
  store.setPendingInteractions('s', [ask('a', 3), ask('b')])
  expect(shown(store)).toEqual([])
  event({ type: 'interaction_request', data: ask('a', 4) })
  expect(shown(store)).toEqual(['a4'])
  // This read no longer names "b", which lifts its hiding; when the next read lists it again, it
  // counts as a new request.
  store.setPendingInteractions('s', [ask('a', 4)])
  store.setPendingInteractions('s', [ask('a', 4), ask('b')])
  expect(shown(store)).toEqual(['a4', 'b'])
})

test('an answer hides its request at once; a failure brings it back unless it was withdrawn meanwhile', () => {
  const { store, event } = createTestStore()
  const item = ask('a', 1)
  const settle = (kind: 'confirmed' | 'restore') =>
    store.settleOptimisticInteractionDismiss('s', 'a', kind === 'restore' ? { kind, item } : { kind })
  store.setPendingInteractions('s', [item])
  store.beginOptimisticInteractionDismiss('s', 'a')
  // A read that lands while the answer is under way still lists "a" at revision 1, below the
  // in-flight fence of 2, so it stays off the screen.
  store.setPendingInteractions('s', [item])
  expect(shown(store)).toEqual([])
  settle('restore')
  expect(shown(store)).toEqual(['a1'])
  store.beginOptimisticInteractionDismiss('s', 'a')
  // The dismissal leaves a settled fence at 2 that outlasts the in-flight one, so the restore
  // below is refused for revision 1.
  event({ type: 'interaction_dismissed', data: { requestId: 'a', revision: 1 } })
  settle('restore')
  expect(shown(store)).toEqual([])
})

test('a newer round that comes while the answer to the last one is on its way is shown', () => {
  const { store, event } = createTestStore()
  store.setPendingInteractions('s', [ask('a', 1)])
  store.beginOptimisticInteractionDismiss('s', 'a')
  event({ type: 'interaction_request', data: ask('a', 2) })
  // Confirming turns the in-flight fence of 2 into a settled one of the same height, and revision
  // 2 is not below it.
  store.settleOptimisticInteractionDismiss('s', 'a', { kind: 'confirmed' })
  expect(shown(store)).toEqual(['a2'])
})

test('a read with an older form of a request keeps the newer one', () => {
  const { store } = createTestStore()
  store.setPendingInteractions('s', [ask('a', 5)])
  store.setPendingInteractions('s', [ask('a', 4), ask('b')])
  expect(shown(store)).toEqual(['a5', 'b'])
})

test('a question that the user is answering stays in front, whatever the host lists', () => {
  const { store } = createTestStore()
  const question = ask('q', undefined, { kind: 'ask_user_question', delivery: 'async' })
  store.setPendingInteractions('s', [ask('a'), question, ask('b')])
  // A permission request gains no protection from this call: once the host lists nothing, "q"
  // alone remains.
  store.protectAsyncQuestion('s', ask('a'))
  store.protectAsyncQuestion('s', question)
  expect(shown(store)).toEqual(['q', 'a', 'b'])
  // Reading twice without a change must give the same array, or a reader that compares by identity
  // would see a change each time.
  expect(store.getVisiblePendingInteractions('s')).toBe(store.getVisiblePendingInteractions('s'))
  store.setPendingInteractions('s', [])
  expect(shown(store)).toEqual(['q'])
  store.confirmProtectedQuestion('s', 'q')
  store.releaseProtectedQuestion('s', 'q')
  expect(shown(store)).toEqual([])
})

test('the first read is news even when nothing waits; the same again is not', () => {
  const { store } = createTestStore()
  let heard = 0
  store.subscribe(() => heard++)
  // The list is empty before and after, so the one notice comes from the session being read for
  // the first time.
  store.setPendingInteractions('s', [])
  store.setPendingInteractions('s', [])
  expect(heard).toBe(1)
})

test('another person’s computer speaks for the task it shares, not for the user’s own sessions', async () => {
  const { sharedTaskHostPeer } = await import('@/labels/computers/scoped-peers')
  const guestHost = sharedTaskHostPeer('task', 'their-desk')
  const { store, push, event, ids } = createTestStore()
  event({ type: 'interaction_request', data: ask('forged') }, {}, guestHost)
  push('local-db:messages:created', { message: row(1) }, guestHost)
  push('local-db:sessions:patched', { patch: { status: 'deleted' } }, guestHost)
  expect([shown(store), ids(), store.getSessions().length]).toEqual([[], [], 1])
  // The same kind of push from the same peer is accepted once it names the session "shared": the
  // refusal depends on the session, not on the channel.
  push('local-db:messages:created', { sessionId: 'shared', message: row(1) }, guestHost)
  expect(ids('shared')).toEqual(['r1'])
})
