import { useRouter } from 'expo-router'
import { useCallback, useEffect, useMemo, useRef, useState } from 'react'
import { getMobileAuthOwner } from '@/auth/auth-owner'
import { useDeviceLink } from '@/device-link/provider/device-link-context'
import type { MobileTamberTransport } from '@/device-link/provider/host-transport'
import { useTranslation } from '@/i18n/use-translation'
import { useStore } from '@/lib/use-store'
import { textComposerDocument } from '../composer/composer-document'
import type { QueuedRemoteMessage } from '../composer/queued-remote-message'
import { confirmedHistoryUserClientIds } from '../outbox/confirmed-inputs'
import { createOutboxClientId } from '../outbox/handoff-conditions'
import { noteLocalSend } from '../outbox/local-sends'
import { activateCurrentOutbox, durableOutboxDisplayItem, mobileDurableOutbox } from '../outbox/mobile-outbox'
import { outboxDisplayItem } from '../outbox/outbox-display-item'
import { buildOutboxItem } from '../outbox/outbox-item'
import { isDurableOutboxSettled } from '../outbox/outbox-record'
import { canConnectOutboxPeer } from '../outbox/outbox-sessions'
import { buildPendingSendItems } from '../outbox/pending-send-items'
import { buildQueueRowPresentation, queueMoveTargetIndex, stopOptionsForProjection } from '../outbox/queue-presentation'
import { computeVanishedQueueItems, mergeSettlingItems } from '../outbox/settling-inputs'
import { usePendingOutboxActions } from '../outbox/use-pending-outbox-actions'
import { usePendingSendActions } from '../outbox/use-pending-send-actions'
import { formatRemoteError } from '../presentation/remote-error'
import type { RemoteSession } from '../store/remote-session'
import { remoteSessionStore } from '../store/remote-session-store'
import { useRemoteSessionMessages, useSessionInputProjection } from '../store/use-session-store'

interface SessionSendsOptions {
  deviceId: string
  deviceName: string
  sessionId: string
  session: RemoteSession | null
  transport: MobileTamberTransport
}

const outbox = { get: mobileDurableOutbox.getSnapshot, subscribe: mobileDurableOutbox.subscribe }
const NOTHING: ReadonlySet<string> = new Set()

/** What the user sends in this task, and how it fares until the history shows it. */
export function useSessionSends({ deviceId, deviceName, sessionId, session, transport }: SessionSendsOptions) {
  const { t } = useTranslation()
  const router = useRouter()
  const [error, setError] = useState<string | null>(null)
  const [selectedClientId, setSelectedClientId] = useState<string | null>(null)
  const [busyCalls, setBusyCalls] = useState(0)
  const shownSession = useRef<string | null>(sessionId)
  useEffect(() => {
    shownSession.current = sessionId
    // The ledger may not have been asked for this account yet.
    activateCurrentOutbox().catch(() => undefined)
    return () => {
      shownSession.current = null
    }
  }, [sessionId])

  const send = useCallback(
    async (text: string): Promise<boolean> => {
      if (!session) return false
      const clientId = createOutboxClientId()
      const item = buildOutboxItem({
        clientId,
        sessionId,
        text: text.trim(),
        permissionModeAtSend: String(session.permissionMode ?? 'ask'),
        readyAttachments: [],
        claimedUploads: [],
      })
      try {
        await activateCurrentOutbox()
        noteLocalSend(clientId)
        await mobileDurableOutbox.add({
          version: 1,
          accountId: getMobileAuthOwner().accountKey,
          deviceId,
          item,
          uploads: [],
          state: 'queued',
          createdAt: Date.now(),
          draftHandoff: { before: textComposerDocument(text), after: textComposerDocument('') },
        })
        setError(null)
        return true
      } catch (failure) {
        setError(formatRemoteError(failure))
        return false
      }
    },
    [session, sessionId, deviceId],
  )

  /** The computer answers every change with its queue as it is then. */
  const change = useCallback(
    async (call: () => Promise<unknown>) => {
      setBusyCalls((count) => count + 1)
      const epoch = remoteSessionStore.captureInputProjectionAuthorityEpoch(sessionId)
      try {
        remoteSessionStore.setInputProjectionIfCurrent(sessionId, await call(), epoch)
      } catch (failure) {
        setError(formatRemoteError(failure))
      } finally {
        setBusyCalls((count) => count - 1)
      }
    },
    [sessionId],
  )
  const removeQueueItem = useCallback(
    (clientId: string) => void change(() => transport.input.remove(sessionId, clientId)),
    [change, transport, sessionId],
  )
  const moveQueueItem = useCallback(
    (clientId: string, direction: 'up' | 'down') => {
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
        await transport.input.steer(sessionId, message as never, { touchUserSend: true })
        return transport.input.getProjection(sessionId)
      }),
    [change, transport, sessionId],
  )

  const queue = useMemo(
    () => ({
      stop: () => {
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
    ...{ deviceId, deviceName, sessionId, router, setError, t },
    outboxSessionAliveRef: shownSession,
    setQueueSelectedClientId: setSelectedClientId,
  })
  const actions = usePendingSendActions({
    ...{ sessionId, removeQueueItem, moveQueueItem, steerQueueItem, retryOutboxItem, removeOutboxItem },
    queueBusy: busyCalls > 0,
    queueSelectedClientId: selectedClientId,
    setQueueSelectedClientId: setSelectedClientId,
    beginQueueEdit: () => undefined,
  })
  const items = usePendingItems(deviceId, sessionId, busyCalls > 0)
  return { send, items, actions, queue, isQueueBusy: busyCalls > 0, error }
}

function usePendingItems(deviceId: string, sessionId: string, busy: boolean) {
  const records = useStore(outbox)
  const projection = useSessionInputProjection(sessionId)
  const messages = useRemoteSessionMessages(sessionId)
  const link = useDeviceLink(deviceId)
  const outboxWaitingFor = canConnectOutboxPeer(link, deviceId)
    ? undefined
    : link.status === 'online'
      ? 'computer'
      : 'connection'
  const hiddenClientIds = useMemo(() => confirmedHistoryUserClientIds(null, messages), [messages])
  const settling = useSettlingInputs(projection, hiddenClientIds)
  return useMemo(() => {
    const { pendingQueue: queue, steeringQueueClientIds } = projection
    const own = records.filter(
      (record) =>
        record.deviceId === deviceId && record.item.sessionId === sessionId && !isDurableOutboxSettled(record),
    )
    return buildPendingSendItems({
      queue,
      settling,
      outbox: own.map((record) => ({
        ...outboxDisplayItem(durableOutboxDisplayItem(record)),
        sentAt: record.createdAt,
        canCancel: !record.cancelRequested,
      })),
      hiddenClientIds,
      sendingClientIds: NOTHING,
      steeringClientIds: new Set(steeringQueueClientIds),
      editingClientId: null,
      presentationByClientId: new Map(
        queue.map((item, originalIndex) => {
          const row = { busy, item, originalIndex, projection, queueLength: queue.length }
          const { actions, hint } = buildQueueRowPresentation(row)
          // There is no editor for queued inputs yet.
          const { edit: _, ...offered } = actions
          return [item.clientId, { actions: offered, hint }]
        }),
      ),
      outboxWaitingFor,
    })
  }, [records, projection, settling, hiddenClientIds, deviceId, sessionId, busy, outboxWaitingFor])
}

/** Keeps an input in view between the queue and the history. */
function useSettlingInputs(
  { pendingQueue, steeringQueueClientIds }: ReturnType<typeof useSessionInputProjection>,
  hiddenClientIds: ReadonlySet<string>,
): readonly QueuedRemoteMessage[] {
  const [seen, setSeen] = useState({
    queue: pendingQueue,
    steering: steeringQueueClientIds,
    settling: [] as readonly QueuedRemoteMessage[],
  })
  let { settling } = seen
  if (seen.queue !== pendingQueue) {
    const gone = computeVanishedQueueItems({
      previous: seen.queue,
      current: pendingQueue,
      previousSteeringClientIds: new Set(seen.steering),
      currentSteeringClientIds: new Set(steeringQueueClientIds),
      hiddenClientIds,
      locallyRemovedClientIds: NOTHING,
    })
    settling = mergeSettlingItems(settling, gone)
  }
  const left = settling.filter(({ clientId }) => !hiddenClientIds.has(clientId))
  if (seen.queue !== pendingQueue || left.length !== seen.settling.length)
    setSeen({ queue: pendingQueue, steering: steeringQueueClientIds, settling: left })
  return left
}
