/*
 * Checks how an input passes through the outbox, the queue and settling while staying one row.
 * Small builders make inputs whose text is their client id, and `rowsOf` reduces the result to
 * key, phase and queue index. The last test covers the step before, which decides what counts as
 * settling once it has left the queue.
 */
import { expect, test } from 'vitest'
import type { QueuedRemoteMessage } from '../../composer/queue/queued-remote-message'
import { buildQueuedTextMessage } from '../../composer/queue/queued-text-message'
import { computeVanishedQueueItems } from '../queue/settling-inputs'
import { buildOutboxItem, outboxItemWithUpload, outboxItemWithUploadFailure } from '../records/outbox-item'
import { outboxDisplayItem } from './outbox-display-item'
import { buildPendingSendItems, type PendingSendInput } from './pending-send-items'

const queued = (clientId: string) =>
  buildQueuedTextMessage({}, clientId, new Date(0), clientId) as unknown as QueuedRemoteMessage
/**
 * One upload is claimed and none is ready, so the item starts with 0 of 1 attachments.
 */
const waiting = (clientId: string) => {
  const input = { clientId, sessionId: 'S', text: clientId, permissionModeAtSend: 'ask' }
  return buildOutboxItem({ ...input, readyAttachments: [], claimedUploads: [{ localId: 'u', name: 'a.png' }] })
}
/**
 * Each test names only the inputs it cares about; the rest is empty.
 */
const rowsOf = (input: Partial<PendingSendInput>) =>
  buildPendingSendItems({
    queue: [],
    settling: [],
    outbox: [],
    hiddenClientIds: new Set(),
    sendingClientIds: new Set(),
    steeringClientIds: new Set(),
    editingClientId: null,
    presentationByClientId: new Map(),
    ...input,
  }).map(({ key, phase, queueIndex }) => [key, phase, queueIndex])

test('an input is one row all the way from the phone to the history', () => {
  // The outbox copy stays in place through all four expectations, which shows that the queue and
  // settling take precedence over it. The key remains `message-a`, and `a` gets index 2 because
  // `b` is ahead of it.
  const outbox = [outboxDisplayItem({ ...waiting('a'), phase: 'dispatching' })]
  expect(rowsOf({ outbox })).toEqual([['message-a', 'uploading', null]])
  expect(rowsOf({ outbox, queue: [queued('b'), queued('a')] })).toEqual([
    ['message-b', 'queued', 1],
    ['message-a', 'queued', 2],
  ])
  // Settling speaks for the input while the outbox still holds it. Hiding the id removes both, so
  // the outbox copy does not come back in its place.
  expect(rowsOf({ outbox, settling: [queued('a')] })).toEqual([['message-a', 'settling', null]])
  expect(rowsOf({ outbox, settling: [queued('a')], hiddenClientIds: new Set(['a']) })).toEqual([])
})

test('an input that waits for its computer says so until it is on its way or has failed', () => {
  const photo = { id: 'p', name: 'a.png', path: 'ref', category: 'image' } as never
  const item = waiting('a')
  // The computer is awaited in every case here; only the item's own state changes the phase.
  const phaseOf = (shown: typeof item) =>
    rowsOf({ outbox: [outboxDisplayItem(shown)], outboxWaitingFor: 'computer' })[0]?.[1]
  expect(phaseOf(item)).toBe('waiting')
  // With 1 of 1 uploaded and the item dispatching, the wait no longer shows and nothing is left to
  // upload, hence `sending`.
  expect(phaseOf({ ...outboxItemWithUpload(item, 'u', photo), phase: 'dispatching' })).toBe('sending')
  expect(phaseOf(outboxItemWithUploadFailure(item, 'u'))).toBe('failed')
})

test('inputs that left the queue for the agent stay in view; one that was taken out does not', () => {
  const vanished = (left: string, steering: string[] = []) =>
    computeVanishedQueueItems({
      previous: [...'ABC'].map(queued),
      current: [...left].map(queued),
      previousSteeringClientIds: new Set(steering),
      currentSteeringClientIds: new Set(),
      hiddenClientIds: new Set(),
      locallyRemovedClientIds: new Set(),
    })
      .map(({ clientId }) => clientId)
      .join('')
  // The queue was A, B, C. With C left, A and B went from the front and count as sent; with A and
  // C left, B went from the middle and counts only if it was steering. An empty queue means that
  // all three were sent.
  expect([vanished('C'), vanished('AC'), vanished('AC', ['B']), vanished('')]).toEqual(['AB', '', 'B', 'ABC'])
})
