/*
 * Holds the actions on a session's input queue and outbox, and the items still pending there.
 * Every queue action goes through one function that counts open calls, stores the queue the
 * computer answers with and shows failures on the error line. Items being removed are noted here
 * at once, ahead of the answer. The outbox and pending hooks receive these actions and the busy
 * state, and their results are returned together.
 */
import { useRouter } from 'expo-router'
import { useCallback, useEffect, useMemo, useRef, useState } from 'react'
import type { QueuedTextMessage } from 'tamber-shared/records'
import { useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import type { QueuedRemoteMessage } from '../composer/queue/queued-remote-message'
import { usePendingOutboxActions } from '../outbox/pending/use-pending-outbox-actions'
import { usePendingSendActions } from '../outbox/pending/use-pending-send-actions'
import { queueMoveTargetIndex, stopOptionsForProjection } from '../outbox/queue/queue-presentation'
import { activateCurrentOutbox } from '../outbox/records/mobile-outbox'
import { prepareMobileQueuedSessionReferencesForSteer } from '../outbox/references/session-references'
import { remoteSessionStore } from '../store/remote-session-store'
import { usePendingItems } from './sends/use-pending-items'
import type { SessionScreenState } from './session-screen-context'

interface SessionSendsOptions extends Pick<SessionScreenState, 'place' | 'transport' | 'conversation' | 'errorLine'> {
  beginQueueEdit: (message: QueuedRemoteMessage) => void
  /** The queued input that stands in the composer. */
  editingClientId: string | null
}

/**
 * Shared as the starting value, so it must not be changed in place; both updates below make a new
 * set.
 */
const NOTHING: ReadonlySet<string> = new Set()

/** What the user sends in this task, and how it fares until the history shows it. */
export function useSessionSends(options: SessionSendsOptions) {
  const { place, transport, errorLine, beginQueueEdit, editingClientId } = options
  const { deviceId, deviceName, sessionId } = place
  const { t } = useTranslation()
  const { invoke } = useDeviceLinkOperations()
  const router = useRouter()
  const [selectedClientId, setSelectedClientId] = useState<string | null>(null)
  // A count and not a flag, because calls may overlap: with two open, the first to finish leaves 1
  // and the queue stays busy.
  const [busyCalls, setBusyCalls] = useState(0)
  const [removedClientIds, setRemovedClientIds] = useState(NOTHING)
  // Names the session on screen and is null after cleanup, so outbox work that ends late can tell
  // that its session is gone.
  const shownSession = useRef<string | null>(sessionId)
  useEffect(() => {
    shownSession.current = sessionId
    // The ledger may not have been asked for this account yet.
    activateCurrentOutbox().catch(() => undefined)
    // On a switch this runs before the effect of the new session, so the ref passes through null
    // and ends with the new id.
    return () => {
      shownSession.current = null
    }
  }, [sessionId])

  /** The computer answers every change with its queue as it is then. */
  const change = useCallback(
    async (call: () => Promise<unknown>): Promise<boolean> => {
      setBusyCalls((count) => count + 1)
      // Taken before the call and handed over with the answer, so the store can tell whether the
      // answer is still current.
      const epoch = remoteSessionStore.captureInputProjectionAuthorityEpoch(sessionId)
      try {
        remoteSessionStore.setInputProjectionIfCurrent(sessionId, await call(), epoch)
        return true
      } catch (failure) {
        // Failures end here and become false. That is why callers may drop the promise without
        // leaving a rejection unhandled.
        errorLine.set(humanizeRemoteError(failure))
        return false
      } finally {
        setBusyCalls((count) => count - 1)
      }
    },
    [sessionId, errorLine],
  )
  const removeQueueItem = useCallback(
    async (clientId: string) => {
      // Before the queue says so: else it looks as if the agent had taken it up.
      setRemovedClientIds((ids) => new Set(ids).add(clientId))
      // After success the id stays in the set, so the item does not come back if an older queue is
      // still on show. After a failure only this id is taken out again, and the other removals
      // stand.
      if (await change(() => transport.input.remove(sessionId, clientId))) return
      setRemovedClientIds((ids) => new Set([...ids].filter((removed) => removed !== clientId)))
    },
    [change, transport, sessionId],
  )
  const moveQueueItem = useCallback(
    (clientId: string, direction: 'up' | 'down') => {
      // Read from the store at the moment of the tap, since the queue may have moved on since the
      // last render. A target of null means there is nowhere to move, and no call is made.
      const queue = remoteSessionStore.getInputProjection(sessionId).pendingQueue
      const at = queue.findIndex((queued) => queued.clientId === clientId)
      const before = queueMoveTargetIndex(at, queue.length, direction)
      if (before !== null) void change(() => transport.input.move(sessionId, clientId, before))
    },
    [change, transport, sessionId],
  )
  const steerQueueItem = useCallback(
    (message: QueuedRemoteMessage) =>
      void change(async () => {
        const input = message as unknown as QueuedTextMessage
        const { getSessionDeviceId } = remoteSessionStore
        // Session references are prepared before anything is sent; if that fails, the message is
        // not steered and the error line tells why.
        const prepared = await prepareMobileQueuedSessionReferencesForSteer(input, invoke, getSessionDeviceId, deviceId)
        await transport.input.steer(sessionId, prepared, { touchUserSend: true })
        // The answer to steer is not used. The queue is fetched afterwards, because whatever this
        // function returns is stored as the new projection.
        return transport.input.getProjection(sessionId)
      }),
    [change, transport, invoke, deviceId, sessionId],
  )

  // These actions take no item. All of them share the busy count and the error line, but only stop
  // lets its caller wait and learn whether it worked.
  const queue = useMemo(
    () => ({
      stop: () => {
        // The options are worked out from the queue as it is when stop is pressed, not as it was
        // when this object was made.
        const options = stopOptionsForProjection(remoteSessionStore.getInputProjection(sessionId))
        return change(() => transport.input.stop(sessionId, options))
      },
      resume: () => void change(() => transport.input.resume(sessionId)),
      retryError: () => void change(() => transport.input.retryError(sessionId)),
      clearError: () => void change(() => transport.input.clearError(sessionId)),
      cancelUsageWait: () => void change(() => transport.input.cancelUsageWait(sessionId)),
    }),
    [change, transport, sessionId],
  )

  const { retryOutboxItem, removeOutboxItem } = usePendingOutboxActions({
    ...{ deviceId, deviceName, sessionId, router, t },
    setError: errorLine.set,
    outboxSessionAliveRef: shownSession,
    setQueueSelectedClientId: setSelectedClientId,
  })
  const actions = usePendingSendActions({
    ...{ sessionId, removeQueueItem, moveQueueItem, steerQueueItem, retryOutboxItem, removeOutboxItem },
    queueBusy: busyCalls > 0,
    queueSelectedClientId: selectedClientId,
    setQueueSelectedClientId: setSelectedClientId,
    beginQueueEdit,
  })
  // Removed ids are passed on from here, so a removal can show while the projection in the store
  // still lists the item.
  const pending = usePendingItems(options, { isBusy: busyCalls > 0, editingClientId, removedClientIds })
  return { ...pending, actions, queue, isQueueBusy: busyCalls > 0 }
}
