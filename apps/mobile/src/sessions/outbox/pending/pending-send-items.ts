/*
 * Builds the rows for inputs that are on their way and joins them to the conversation. Settling
 * inputs, the computer's queue and the phone's outbox are read in that order, and the first that
 * may place a client id provides its row. The rows then go to the end of the list or into the
 * place of given messages, where equal keys prevent doubles. The remaining helpers tell from a
 * finished row whether it can be touched and whether it spins.
 */
import { readText } from '@/lib/read-record'
import { queuedMessageReplyQuote } from '../../composer/queue/queued-message-content'
import type { QueuedRemoteMessage } from '../../composer/queue/queued-remote-message'
import { stripChatQuoteMarkerLines } from '../../composer/quotes/chat-quote-format'
import type { MessageRenderItem } from '../../conversation/items/render-items'
import { isAnsweredAsyncQuestionClientId } from '../../conversation/requests/async-question-replies'
import { readMessageSourceDevice } from '../../presentation/messages/message-source'
import type { MobileAttachment } from '../attachments/attachment-record'
import { sentImageGalleryKey } from '../attachments/sent-image-gallery-key'
import type { SentMessageImagePreview } from '../attachments/sent-image-previews'
import type { QueueRowPresentation } from '../queue/queue-presentation'
import type { OutboxDisplayItem } from './outbox-display-item'
import type { PendingSendItem, PendingSendPhase, PendingSendThumb } from './pending-send-item'
import { pendingSendBubbleText, pendingSendSource, pendingSendTokens, queuedInputTokens } from './pending-send-text'

/** The message that replaces the row has the same key: the list sees one row that changes. */
export const pendingSendItemKey = (clientId: string): string => `message-${clientId}`

export type OutboxEntry = OutboxDisplayItem & { sentAt?: number; canCancel?: boolean }

export interface PendingSendInput {
  /**
   * The order matters: a row's `queueIndex` is its position here.
   */
  queue: readonly QueuedRemoteMessage[]
  /** Left the queue; the history does not show them yet. */
  settling: readonly QueuedRemoteMessage[]
  outbox: readonly OutboxEntry[]
  /**
   * Inputs with these ids get no row from any of the three lists.
   */
  hiddenClientIds: ReadonlySet<string>
  sendingClientIds: ReadonlySet<string>
  steeringClientIds: ReadonlySet<string>
  editingClientId: string | null
  presentationByClientId: ReadonlyMap<string, QueueRowPresentation>
  /**
   * `index` counts the pictures of the input only, not its other files.
   */
  getImagePreview?: (
    clientId: string,
    index: number,
    name: string,
    attachmentId: string,
  ) => SentMessageImagePreview | null | undefined
  /**
   * Asked when `getImagePreview` has nothing for a picture.
   */
  previewByOssRef?: ReadonlyMap<string, string>
  /**
   * Any truthy value puts outbox inputs that are neither failed nor dispatching into `waiting`,
   * and the value is handed on to the row.
   */
  outboxWaitingFor?: unknown
}

/** Everything that was sent and that the history does not show yet; who is nearer to the history speaks for an input. */
export function buildPendingSendItems(input: PendingSendInput): PendingSendItem[] {
  const { queue, settling, outbox, hiddenClientIds, presentationByClientId } = input
  // An input that is back in the queue, or still there, is shown from the queue even if settling
  // lists it too.
  const queued = new Set(queue.map(({ clientId }) => clientId))
  const placed = new Set<string>()
  // Asks and records in one step, so it must be called once per candidate and in order of
  // precedence. A second call for the same id returns false, which also removes duplicates within
  // one list.
  const place = (clientId: string) => {
    if (placed.has(clientId) || hiddenClientIds.has(clientId) || isAnsweredAsyncQuestionClientId(clientId)) return false
    placed.add(clientId)
    return true
  }
  // Editing wins over sending, and steering counts as sending.
  const phaseOf = ({ clientId }: QueuedRemoteMessage): PendingSendPhase => {
    if (clientId === input.editingClientId) return 'editing'
    const isSending = input.steeringClientIds.has(clientId) || input.sendingClientIds.has(clientId)
    return isSending ? 'sending' : 'queued'
  }
  // The spreads run from top to bottom, which sets both the order of the rows and who wins. With
  // `a` in settling and in the outbox, the settling row takes the id and the outbox entry is
  // filtered out.
  return [
    ...settling
      .filter(({ clientId }) => !queued.has(clientId) && place(clientId))
      .map((item) => hostItem(item, input, { phase: 'settling', queueIndex: null, actions: null, hint: null })),
    ...queue.flatMap((item, at) => {
      // Skipped inputs still count in the index: if the first of two is hidden, the second keeps
      // index 2, its true place at the computer.
      if (!place(item.clientId)) return []
      // Without a presentation the row has no actions, and `isPendingSendItemInteractive` then
      // decides by phase.
      const { actions = null, hint = null } = presentationByClientId.get(item.clientId) ?? {}
      return [hostItem(item, input, { phase: phaseOf(item), queueIndex: at + 1, actions, hint })]
    }),
    ...outbox.filter(({ clientId }) => place(clientId)).map((entry) => outboxItem(entry, input.outboxWaitingFor)),
  ]
}

/**
 * Serves both settling and queued inputs; the caller passes in what differs between them.
 * Attachments are already with the message here, so both counts are equal and nothing is
 * uploading.
 */
function hostItem(
  item: QueuedRemoteMessage,
  { getImagePreview, previewByOssRef }: PendingSendInput,
  state: Pick<PendingSendItem, 'phase' | 'queueIndex' | 'actions' | 'hint'>,
): PendingSendItem {
  const { clientId, persistedContent } = item
  const files = Array.isArray(item.files) ? (item.files as MobileAttachment[]) : []
  const thumbs: PendingSendThumb[] = []
  const fileNames: string[] = []
  for (const { category, name, id, url, path } of files) {
    if (category !== 'image') {
      fileNames.push(name)
      continue
    }
    const ossRef = readText(url) ?? readText(path)
    // The thumbnail is pushed only afterwards, so the length is this picture's index among the
    // pictures: a file followed by a picture gives 0.
    const preview = getImagePreview?.(clientId, thumbs.length, name, id)
    // The picture's own preview is preferred, then one found by its stored reference; if neither
    // exists, `uri` is null and `ossRef` remains.
    thumbs.push({
      key: preview?.galleryImageKey ?? sentImageGalleryKey(clientId, id),
      uri: preview?.uri ?? (ossRef && previewByOssRef?.get(ossRef)) ?? null,
      ...(preview && { previewRef: preview.sourceRef }),
      ossRef,
      uploading: false,
    })
  }
  const sourceDevice = readMessageSourceDevice(item)
  const replyQuote = persistedContent ? queuedMessageReplyQuote(item) : null
  return {
    type: 'pending_send',
    key: pendingSendItemKey(clientId),
    clientId,
    text: pendingSendBubbleText(item),
    sentInlineTokens: queuedInputTokens(item),
    ...state,
    thumbs,
    fileCount: fileNames.length,
    fileNames,
    attachmentCount: thumbs.length + fileNames.length,
    uploadedCount: thumbs.length + fileNames.length,
    errorText: null,
    source: pendingSendSource(item),
    ...(sourceDevice && { sourceDevice }),
    ...(replyQuote && { replyQuote }),
  }
}

function outboxItem(entry: OutboxEntry, outboxWaitingFor: unknown): PendingSendItem {
  const { clientId, text, quotesEncoded, attachmentCount, uploadedCount, failed, thumbnails } = entry
  // A failed or dispatching input no longer waits for anything. Null becomes undefined, so that
  // the row gets no `waitingFor` field at all.
  const waitingFor = failed || entry.dispatching ? undefined : (outboxWaitingFor ?? undefined)
  // With 1 of 2 attachments uploaded the phase is `uploading`; with 2 of 2, or none to upload, it
  // is `sending`. Failure and waiting take precedence over both.
  const isUploading = attachmentCount > 0 && uploadedCount < attachmentCount
  const underway = isUploading ? 'uploading' : 'sending'
  // The tokens are built from the text with its quote markers, because the quotes are parsed from
  // them; only the displayed text has them stripped. While the input waits, its thumbnails do not
  // show as uploading.
  return {
    type: 'pending_send',
    key: pendingSendItemKey(clientId),
    clientId,
    text: quotesEncoded ? stripChatQuoteMarkerLines(text) : text,
    sentInlineTokens: pendingSendTokens(text, entry),
    phase: failed ? 'failed' : waitingFor ? 'waiting' : underway,
    ...(waitingFor !== undefined && { waitingFor }),
    ...(entry.sentAt !== undefined && { sentAt: entry.sentAt }),
    queueIndex: null,
    thumbs: waitingFor ? thumbnails.map((thumb) => ({ ...thumb, uploading: false })) : thumbnails,
    fileCount: entry.fileCount,
    fileNames: entry.fileNames,
    attachmentCount,
    uploadedCount,
    errorText: entry.errorText,
    ...(entry.canCancel !== undefined && { canCancel: entry.canCancel }),
    actions: null,
    hint: null,
    source: null,
    ...(entry.replyQuote && { replyQuote: entry.replyQuote }),
  }
}

export function appendPendingSendItems(
  items: readonly MessageRenderItem[],
  pending: readonly PendingSendItem[],
): readonly MessageRenderItem[] {
  // A message and its pending row share a key, so a row is left out as soon as its message is in
  // the list. If nothing is added, the same array goes back.
  const keys = new Set(items.map(({ key }) => key))
  const added = pending.filter(({ key }) => !keys.has(key))
  return added.length > 0 ? [...items, ...added] : items
}

/** `replaced`: messages in whose place their pending rows stand. */
export function mergePendingSendItems(
  items: readonly MessageRenderItem[],
  pending: readonly PendingSendItem[],
  replaced: ReadonlySet<string>,
): readonly MessageRenderItem[] {
  if (replaced.size === 0) return appendPendingSendItems(items, pending)
  // A replaced message gives way only if its pending row exists; otherwise the message stays. The
  // inserted row brings its own key, so the append at the end does not add it a second time.
  const byClientId = new Map(pending.map((row) => [row.clientId, row]))
  const merged = items.map((item) => {
    const clientId = item.type === 'message' ? item.message.source.clientId : undefined
    return (clientId && replaced.has(clientId) && byClientId.get(clientId)) || item
  })
  return appendPendingSendItems(merged, pending)
}

/**
 * Actions from the queue decide first, then an explicit `canCancel: false`. Of the rest,
 * `uploading` and `failed` can be touched, while `sending` and `waiting` need a null index: an
 * outbox row that is sending qualifies, one at queue index 2 without actions does not.
 */
export function isPendingSendItemInteractive({ actions, canCancel, phase, queueIndex }: PendingSendItem): boolean {
  if (actions) return true
  if (canCancel === false) return false
  const isUnderway = phase === 'sending' || phase === 'waiting'
  return phase === 'uploading' || phase === 'failed' || (isUnderway && queueIndex === null)
}
export const isPendingSendItemSelected = (row: PendingSendItem, selectedClientId: string | null): boolean =>
  isPendingSendItemInteractive(row) && selectedClientId === row.clientId
/**
 * `waiting` stands still, as do `queued`, `editing` and `failed`.
 */
export const pendingSendSpins = (phase: PendingSendPhase): boolean =>
  phase === 'sending' || phase === 'settling' || phase === 'uploading'

/** The list draws its rows again when this changes. */
export const buildMobileMessageListExtraData = (
  pendingSendSelectedClientId: string | null,
  shareSelectionActive: boolean,
) => ({ pendingSendSelectedClientId, shareSelectionActive })
