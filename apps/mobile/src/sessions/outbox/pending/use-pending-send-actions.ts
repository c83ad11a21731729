/*
 * Bundles what a user can do with pending inputs into one object, so a view can reach queue and
 * outbox through the same set of handlers. Several handlers are passed straight through. Those
 * that need the whole message look it up in the session store by client id, and may find none.
 * useMemo keeps the object's identity until an option changes, so callers should pass stable
 * callbacks.
 */
import { useMemo } from 'react'
import type { QueuedRemoteMessage } from '../../composer/queue/queued-remote-message'
import { remoteSessionStore } from '../../store/remote-session-store'

export interface PendingSendActions {
  busy: boolean
  selectedClientId: string | null
  onSelect(clientId: string | null): void
  onRemove(clientId: string): void
  onBeginEdit(clientId: string): void
  onSteer(clientId: string): void
  onMove(clientId: string, direction: 'up' | 'down'): void
  onRetryOutbox(clientId: string): void
  onRemoveOutbox(clientId: string): void
}

export interface PendingSendActionsOptions {
  sessionId: string
  queueBusy: boolean
  queueSelectedClientId: string | null
  setQueueSelectedClientId: (clientId: string | null) => void
  beginQueueEdit: (message: QueuedRemoteMessage) => void
  steerQueueItem: (message: QueuedRemoteMessage) => void
  removeQueueItem: (clientId: string) => void
  moveQueueItem: (clientId: string, direction: 'up' | 'down') => void
  retryOutboxItem: (clientId: string) => void
  removeOutboxItem: (clientId: string) => void
}

/** All that can be done with inputs on their way, wherever they are. */
export function usePendingSendActions(options: PendingSendActionsOptions): PendingSendActions {
  const { sessionId, queueBusy, queueSelectedClientId, setQueueSelectedClientId } = options
  const { beginQueueEdit, steerQueueItem, removeQueueItem, moveQueueItem, retryOutboxItem, removeOutboxItem } = options
  return useMemo(() => {
    // Reads the store when an action fires, not when the hook renders, which is why the queue is
    // not among the memo's dependencies.
    const findQueued = (clientId: string) =>
      remoteSessionStore.getInputProjection(sessionId).pendingQueue.find((message) => message.clientId === clientId)
    return {
      busy: queueBusy,
      selectedClientId: queueSelectedClientId,
      onSelect: setQueueSelectedClientId,
      // Clears the selection first, so that it does not keep naming an input that is about to go.
      onRemove(clientId) {
        setQueueSelectedClientId(null)
        removeQueueItem(clientId)
      },
      onBeginEdit(clientId) {
        const message = findQueued(clientId)
        if (message) beginQueueEdit(message)
      },
      // The lookup comes before the selection is cleared, so steering an input that has already
      // left the queue changes nothing.
      onSteer(clientId) {
        const message = findQueued(clientId)
        if (!message) return
        setQueueSelectedClientId(null)
        steerQueueItem(message)
      },
      onMove: moveQueueItem,
      onRetryOutbox: retryOutboxItem,
      onRemoveOutbox: removeOutboxItem,
    }
  }, [
    sessionId,
    queueBusy,
    queueSelectedClientId,
    setQueueSelectedClientId,
    beginQueueEdit,
    steerQueueItem,
    removeQueueItem,
    moveQueueItem,
    retryOutboxItem,
    removeOutboxItem,
  ])
}
