/*
 * Gathers the inputs of a session that were sent but do not stand in its conversation yet, and
 * turns them into rows to draw. Three sources meet here: the outbox records of the phone, the
 * queue in the session's input projection, and inputs that have just left that queue. They are
 * matched by client id, and an id that the conversation has once shown stays hidden from then on.
 * The same sources tell whether the agent is still awaited, and since when the first row under way
 * has been uploading or sending.
 */
import { useCallback, useMemo, useState } from 'react'
import { getMobileAuthOwner } from '@/auth/auth-owner'
import { useDeviceLink } from '@/device-link/provider/device-link-context'
import { isSharedTaskPeer } from '@/labels/computers/scoped-peers'
import { useStore } from '@/lib/use-store'
import type { QueuedRemoteMessage } from '../../composer/queue/queued-remote-message'
import type { MobileAttachment } from '../../outbox/attachments/attachment-record'
import {
  getSentMessageImagePreview,
  pruneSentMessageImagePreviews,
  rememberOutboxImagePreviews,
  rememberSentMessageImagePreviews,
  type SentImagePreviews,
} from '../../outbox/attachments/sent-image-previews'
import { confirmedHistoryUserClientIds } from '../../outbox/delivery/confirmed-inputs'
import { canConnectOutboxPeer } from '../../outbox/delivery/outbox-sessions'
import { outboxDisplayItem } from '../../outbox/pending/outbox-display-item'
import type { PendingSendItem } from '../../outbox/pending/pending-send-item'
import { buildPendingSendItems, type PendingSendInput } from '../../outbox/pending/pending-send-items'
import { buildQueueRowPresentation, queueItemAuthor } from '../../outbox/queue/queue-presentation'
import { durableOutboxDisplayItem, mobileDurableOutbox } from '../../outbox/records/mobile-outbox'
import type { OutboxItem } from '../../outbox/records/outbox-item'
import { useSessionInputProjection } from '../../store/use-session-store'
import type { SessionScreenState, ShownConversation } from '../session-screen-context'
import { useAgentAwaited } from './use-agent-awaited'
import { useSettlingInputs } from './use-settling-inputs'

/**
 * One object for the whole module, so that useStore gets the same store on every render.
 */
const outbox = { get: mobileDurableOutbox.getSnapshot, subscribe: mobileDurableOutbox.subscribe }
/**
 * A shared empty set: it stands for no ids being sent, and for no previews kept before the first
 * call.
 */
const NOTHING: ReadonlySet<string> = new Set()

interface QueueState {
  isBusy: boolean
  /** The queued input that stands in the composer. */
  editingClientId: string | null
  /** Taken out of the queue by this phone. */
  removedClientIds: ReadonlySet<string>
}

/** What was sent and does not stand in the conversation yet: from the phone, from the queue, and on its way out of it. */
export function usePendingItems(
  { place, conversation }: Pick<SessionScreenState, 'place' | 'conversation'>,
  { isBusy: busy, editingClientId, removedClientIds }: QueueState,
): { items: PendingSendItem[]; isAgentAwaited: boolean; sending: { startedAt: number; phase: string } | null } {
  const { deviceId, sessionId } = place
  const records = useStore(outbox)
  const projection = useSessionInputProjection(sessionId)
  const link = useDeviceLink(deviceId)
  const isWithinReach = canConnectOutboxPeer(link, deviceId)
  // Undefined while the computer can be reached. When the link is online and the computer still
  // can't be reached, the wait is for the computer; with any other status it is for the
  // connection.
  const outboxWaitingFor = isWithinReach ? undefined : link.status === 'online' ? 'computer' : 'connection'
  const saidNow = useStore(conversation, saidClientIds, isSameSet)
  // A message that the user takes back out of the conversation is no input on its way again.
  const [hiddenClientIds, setHiddenClientIds] = useState(saidNow)
  // Set while rendering, so React renders again with the fuller set before anything is drawn. Ids
  // are only added: with a and b hidden and the conversation now showing b and c, the result is a,
  // b and c. The condition is what ends the repetition, since after the merge no said id is
  // missing.
  if ([...saidNow].some((clientId) => !hiddenClientIds.has(clientId)))
    setHiddenClientIds(new Set([...hiddenClientIds, ...saidNow]))
  const settling = useSettlingInputs(projection, hiddenClientIds, removedClientIds)
  const previewOf = useImagePreviews(sessionId)
  // An input no longer has to be awaited on its way from this phone once the conversation has
  // shown it, this phone has removed it, or it stands in the queue of the projection.
  const arrivedClientIds = useMemo(
    () =>
      new Set([...hiddenClientIds, ...removedClientIds, ...projection.pendingQueue.map(({ clientId }) => clientId)]),
    [hiddenClientIds, removedClientIds, projection],
  )
  const isAgentAwaited = useAgentAwaited(records, place, isWithinReach, arrivedClientIds)

  const items = useMemo(() => {
    const { pendingQueue: queue, steeringQueueClientIds } = projection
    const isGuest = isSharedTaskPeer(deviceId)
    // The outbox holds records for other computers and sessions too. A record with a
    // cleanupOutcome is left out while it is still stored: settleSaidInputs sets one on said
    // inputs, so they don't come up again when the conversation goes back.
    const own = records.filter(
      ({ deviceId: computer, item, cleanupOutcome }) =>
        computer === deviceId &&
        item.sessionId === sessionId &&
        !cleanupOutcome &&
        !removedClientIds.has(item.clientId),
    )
    // Record and display item stay paired: the rows take the time and the cancel request from the
    // record, and the previews further down need the item.
    const shown = own.map((record) => ({ record, item: durableOutboxDisplayItem(record) }))
    const entries = shown.map(({ record, item }) => ({
      ...outboxDisplayItem(item),
      sentAt: record.createdAt,
      canCancel: !record.cancelRequested,
    }))
    return buildPendingSendItems({
      queue,
      settling,
      outbox: entries,
      hiddenClientIds,
      sendingClientIds: NOTHING,
      steeringClientIds: new Set(steeringQueueClientIds),
      editingClientId,
      presentationByClientId: new Map(
        queue.map((item, originalIndex) => {
          // Only a guest sees foreign inputs. For a guest, one without a known author counts as
          // foreign too, because undefined never equals the own account id.
          const isForeign = isGuest && queueItemAuthor(item)?.accountId !== getMobileAuthOwner().accountId
          const row = { busy, item, originalIndex, projection, queueLength: queue.length, isForeign }
          return [item.clientId, buildQueueRowPresentation(row)]
        }),
      ),
      getImagePreview: previewOf(
        shown.map(({ item }) => item),
        [...settling, ...queue],
      ),
      // What comes after an input that failed stays behind it until the user has decided about that one.
      outboxWaitingFor: outboxWaitingFor ?? (entries.some(({ failed }) => failed) ? 'earlier input' : undefined),
    })
  }, [
    records,
    projection,
    settling,
    hiddenClientIds,
    removedClientIds,
    previewOf,
    deviceId,
    sessionId,
    busy,
    editingClientId,
    outboxWaitingFor,
  ])
  // The first in the order of the list, not the one sent earliest. Rows without a time of sending
  // are passed over, as nothing could be counted from them.
  const first = items.find(
    ({ phase, sentAt }) => sentAt !== undefined && (phase === 'uploading' || phase === 'sending'),
  )
  return { items, isAgentAwaited, sending: first?.sentAt ? { startedAt: first.sentAt, phase: first.phase } : null }
}

/** Only what is drawn counts: an input that the phone knows to have arrived may still be missing in the conversation. */
const saidClientIds = (shown: ShownConversation | null) => confirmedHistoryUserClientIds(null, shown?.messages ?? [])
/**
 * saidClientIds may build a new set on each read, so the sets are compared by content. Equal size
 * and every id of one found in the other is enough, as a set holds no duplicates.
 */
const isSameSet = (a: ReadonlySet<string>, b: ReadonlySet<string>) =>
  a.size === b.size && [...a].every((clientId) => b.has(clientId))

/** The pictures of an input as they were shown when it was sent: it looks the same at the computer. */
function useImagePreviews(sessionId: string) {
  // State without a setter: both are made once for each mounted hook and then changed in place,
  // which causes no render.
  const [{ previews, kept }] = useState(() => ({
    previews: new Map() as SentImagePreviews,
    kept: { current: NOTHING },
  }))
  // Changes only with the session, so by itself it never makes the list of items be worked out
  // again.
  return useCallback(
    (own: readonly OutboxItem[], atComputer: readonly QueuedRemoteMessage[]): PendingSendInput['getImagePreview'] => {
      // Read before it is overwritten: pruning gets the ids of the last call beside the present
      // ones. With a and b before and b and c now, it can tell that a has gone.
      const before = kept.current
      const now = new Set([...own, ...atComputer].map(({ clientId }) => clientId))
      kept.current = now
      pruneSentMessageImagePreviews(previews, sessionId, now, before)
      for (const item of own) rememberOutboxImagePreviews(previews, sessionId, item, now)
      // An input without files goes through with an empty list.
      for (const { clientId, files } of atComputer) {
        const attachments = (files ?? []) as MobileAttachment[]
        rememberSentMessageImagePreviews(previews, sessionId, clientId, attachments, () => null, undefined, now)
      }
      // Looks into the map when a row asks, so pruning and remembering have to come first, as they
      // do above.
      return (clientId, index, name, attachmentId) =>
        getSentMessageImagePreview(previews, sessionId, clientId, { index, name, attachmentId })
    },
    [previews, kept, sessionId],
  )
}
