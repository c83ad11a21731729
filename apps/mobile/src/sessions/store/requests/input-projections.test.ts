/*
 * Plays out races around a session's input queue through the store's own methods. The pattern is
 * to capture an epoch as a read would at its start, let a message, a run or another answer
 * overtake it, and then hand in the late answer. The checks cover the queue that is shown and what
 * is remembered of the host's queue.
 */
import { expect, test } from 'vitest'
import { createTestStore, row } from '../store-fixtures'

const queued = (clientId: string) => ({
  clientId,
  text: clientId,
  persistedContent: '{}',
  model: '',
  workingDir: '',
  createOpts: {},
  chatMessage: { role: 'user' },
})
const projection = (...clientIds: string[]) => ({ pendingQueue: clientIds.map(queued), continuationTurnClientId: 'c' })
type Store = ReturnType<typeof createTestStore>['store']
const queue = (store: Store) => store.getInputProjection('s').pendingQueue.map(({ clientId }) => clientId)
const input = (clientId: string) => row(1, { role: 'user', clientId })

test('a message that has arrived leaves the queue, and a read from before cannot put it back', () => {
  const { store } = createTestStore()
  store.setInputProjection('s', projection('a', 'b'))
  const epoch = store.captureInputProjectionAuthorityEpoch('s')
  // Settling "a" from the arrived message moves the authority epoch, which is why the answer
  // below, asked for earlier, is refused.
  store.appendMessage('s', input('a'))
  expect(queue(store)).toEqual(['b'])
  expect(store.setInputProjectionIfCurrent('s', projection('a', 'b'), epoch)).toBe(false)
  expect(queue(store)).toEqual(['b'])
})

test('a run that ends makes reads from before it stale and ends the continuing turn', () => {
  const { store, event } = createTestStore()
  store.setInputProjection('s', projection('a'))
  const epoch = store.captureInputProjectionAuthorityEpoch('s')
  event({ type: 'status', data: { isRunning: false } })
  expect(store.getInputProjection('s').continuationTurnClientId).toBeNull()
  expect(store.setInputProjectionIfCurrent('s', projection('a'), epoch)).toBe(false)
})

test('that the host took an input is known even when its answer came too late to be shown', () => {
  const { store } = createTestStore()
  const authority = store.captureInputProjectionAuthorityEpoch('s')
  const since = store.captureInputProjectionRemoteEpoch('s')
  // This answer moves the authority epoch past the one captured above, so the next one is stale;
  // its accepted id "a" is still recorded as evidence.
  store.setInputProjection('s', projection())
  expect(store.setInputProjectionIfCurrent('s', projection('a'), authority, since, 'a')).toBe(false)
  expect(queue(store)).toEqual([])
  expect(store.hasAuthoritativeQueuedItemSince('s', 'a', since)).toBe(true)
  // The shown queue is empty by now, so "a" is found as waiting only through the evidence that
  // queuedClientIds adds.
  store.appendMessage('s', input('a'))
  expect(store.hasAuthoritativeQueuedItemSince('s', 'a', since)).toBe(false)
})

test('the queue of a session that is being created is shown until the host has one', () => {
  const { store } = createTestStore()
  store.setInputProjectionOptimistically('s', projection('first'))
  expect(queue(store)).toEqual(['first'])
  // The host's answer removes the optimistic queue even though its own is empty; the null that
  // follows finds nothing left to delete.
  store.setInputProjection('s', projection())
  store.setInputProjectionOptimistically('s', null)
  expect(queue(store)).toEqual([])
})
