/*
 * Builds the item for one sent input and moves it through its uploads, failures and retries. Ready
 * attachments and uploads still running share one list of slots; when an upload ends, its local id
 * leads to the slot to fill. An item can go out once no id is waiting or failed and its phase is
 * 'uploading'. The functions are pure: they return a new item or list, or the very same object
 * when nothing changed, and callers here rely on that identity.
 */
import type { OpenRecord } from 'tamber-shared/records'
import type { SentPastedTextRange, SentTextRange } from '../../composer/document/sent-text-ranges'
import type { ChatReplyQuote } from '../../composer/quotes/chat-reply-quote'
import type { AgentInputReference } from '../../composer/references/agent-input-references'
import type { AttachmentCategory } from '../attachments/attachment-kinds'
import type { MobileAttachment } from '../attachments/attachment-record'

export interface OutboxSlotMeta {
  kind: 'image' | 'file'
  name: string
  previewUri: string | null
}

/** One input that the user has sent, and whose computer does not have it yet. */
export interface OutboxItem {
  /** The same through every attempt: by it the computer and the history know the message. */
  clientId: string
  sessionId: string
  text: string
  quotesEncoded: boolean
  sessionRefs?: OpenRecord[]
  agentReferences: readonly AgentInputReference[]
  pastedTextRanges: readonly SentPastedTextRange[]
  slashCommandRanges: readonly SentTextRange[]
  replyQuote?: ChatReplyQuote
  permissionModeAtSend: string
  planModeAtSend?: boolean
  /** In the order of display; null until its upload is through. */
  attachmentSlots: readonly (MobileAttachment | null)[]
  /**
   * Runs parallel to `attachmentSlots`: the same index means the same attachment.
   */
  slotMeta: readonly OutboxSlotMeta[]
  /**
   * Index into both slot arrays. Entries stay after the upload has finished, so an item goes on
   * owning its local ids.
   */
  slotByLocalId: Readonly<Record<string, number>>
  /**
   * Local ids still uploading. An id moves from here to `failedIds` on failure, back on a retry,
   * and leaves both on success.
   */
  waitingIds: readonly string[]
  failedIds: readonly string[]
  enqueueError: string | null
  phase: 'uploading' | 'failed' | 'dispatching'
  failedUploadSlot?: number
}

export interface ClaimedUpload {
  localId: string
  kind?: 'image' | 'file'
  previewUri?: string | null
  name: string
  failed?: boolean
}

export interface OutboxItemInput {
  clientId: string
  sessionId: string
  text: string
  quotesEncoded?: boolean
  sessionRefs?: OpenRecord[]
  agentReferences?: readonly AgentInputReference[]
  pastedTextRanges?: readonly SentPastedTextRange[]
  slashCommandRanges?: readonly SentTextRange[]
  replyQuote?: ChatReplyQuote
  permissionModeAtSend: string
  planModeAtSend?: boolean
  readyAttachments: readonly (MobileAttachment & { category: AttachmentCategory })[]
  /**
   * Matched to `readyAttachments` by position; a gap becomes a null preview.
   */
  readyPreviews?: readonly (string | null | undefined)[]
  /** Uploads of the composer that this input takes over. */
  claimedUploads: readonly ClaimedUpload[]
  /** For each place the slot that goes there. */
  attachmentOrder?: readonly number[]
}

/**
 * Ready attachments take the first slots, claimed uploads follow. With ready r0 and r1, claimed u0
 * and the order [2, 0, 1], the slots become u0, r0, r1; `attachmentSlots` is [null, r0, r1] and
 * `slotByLocalId` maps u0 to 0.
 */
export function buildOutboxItem(input: OutboxItemInput): OutboxItem {
  const { readyAttachments, readyPreviews = [], claimedUploads, attachmentOrder } = input
  const slots = [
    ...readyAttachments.map((attachment, at) => ({
      attachment: attachment as MobileAttachment | null,
      localId: null as string | null,
      meta: {
        kind: attachment.category === 'image' ? ('image' as const) : ('file' as const),
        name: attachment.name,
        previewUri: readyPreviews[at] ?? null,
      },
    })),
    ...claimedUploads.map(({ localId, kind = 'image', previewUri = null, name }) => ({
      attachment: null,
      localId,
      meta: { kind, name, previewUri },
    })),
  ]
  // Numbers in the order that point at no slot are dropped. `slotByLocalId` is computed from the
  // result, so it holds final places and not the original ones.
  const ordered = attachmentOrder ? attachmentOrder.map((at) => slots[at]).filter((slot) => slot !== undefined) : slots
  const idsOf = (failed: boolean) =>
    claimedUploads.filter((upload) => (upload.failed === true) === failed).map(({ localId }) => localId)
  const failedIds = idsOf(true)
  return {
    clientId: input.clientId,
    sessionId: input.sessionId,
    text: input.text,
    quotesEncoded: input.quotesEncoded === true,
    ...(input.sessionRefs?.length && { sessionRefs: input.sessionRefs }),
    agentReferences: input.agentReferences ?? [],
    pastedTextRanges: input.pastedTextRanges ?? [],
    slashCommandRanges: input.slashCommandRanges ?? [],
    ...(input.replyQuote && { replyQuote: input.replyQuote }),
    permissionModeAtSend: input.permissionModeAtSend,
    ...(input.planModeAtSend !== undefined && { planModeAtSend: input.planModeAtSend }),
    attachmentSlots: ordered.map(({ attachment }) => attachment),
    slotMeta: ordered.map(({ meta }) => meta),
    slotByLocalId: Object.fromEntries(ordered.flatMap(({ localId }, at) => (localId === null ? [] : [[localId, at]]))),
    waitingIds: idsOf(false),
    failedIds,
    enqueueError: null,
    phase: failedIds.length > 0 ? 'failed' : 'uploading',
  }
}

const without = (ids: readonly string[], id: string) => ids.filter((other) => other !== id)

/**
 * An id that this item does not own returns the item itself, which `outboxWithUploadResult` reads
 * as no change.
 */
export function outboxItemWithUpload(item: OutboxItem, localId: string, attachment: MobileAttachment): OutboxItem {
  const slot = item.slotByLocalId[localId]
  if (slot === undefined) return item
  const failedIds = without(item.failedIds, localId)
  // The phase goes back to 'uploading' only when the last failed upload has come through. With u1
  // and u2 failed, success of u1 leaves it 'failed' and success of u2 mends it. An enqueue error
  // keeps it failed, as no upload can cure that.
  const isMended = item.phase === 'failed' && failedIds.length === 0 && !item.enqueueError
  return {
    ...item,
    attachmentSlots: item.attachmentSlots.with(slot, attachment),
    waitingIds: without(item.waitingIds, localId),
    failedIds,
    phase: isMended ? 'uploading' : item.phase,
  }
}

export function outboxItemWithUploadFailure(item: OutboxItem, localId: string): OutboxItem {
  // A repeated failure returns the same item, so an id is not listed twice.
  if (item.slotByLocalId[localId] === undefined || item.failedIds.includes(localId)) return item
  return {
    ...item,
    waitingIds: without(item.waitingIds, localId),
    failedIds: [...item.failedIds, localId],
    phase: 'failed',
  }
}

/**
 * Failed ids join those that wait, so the item is not ready until each of them has reported
 * success. Slots already filled stay as they are.
 */
export const outboxItemRetrying = (item: OutboxItem): OutboxItem => ({
  ...item,
  waitingIds: [...item.waitingIds, ...item.failedIds],
  failedIds: [],
  enqueueError: null,
  phase: 'uploading',
})

/**
 * Unlike a retry this leaves `failedIds` alone, so an item with failed uploads does not become
 * ready by it.
 */
export const outboxItemWaitingForConnection = (item: OutboxItem): OutboxItem => ({
  ...item,
  enqueueError: null,
  phase: 'uploading',
})

export const outboxItemWithEnqueueFailure = (item: OutboxItem, error: string): OutboxItem => ({
  ...item,
  enqueueError: error,
  phase: 'failed',
})

/**
 * The phase counts as well as the lists: an item that is 'dispatching', or failed at enqueueing,
 * has no open uploads either, but must not be taken as ready.
 */
export const outboxItemReady = ({ phase, waitingIds, failedIds }: OutboxItem): boolean =>
  phase === 'uploading' && waitingIds.length === 0 && failedIds.length === 0

/**
 * Empty slots are left out, so an index into the result is not a slot number.
 */
export const outboxItemAttachments = ({ attachmentSlots }: Pick<OutboxItem, 'attachmentSlots'>): MobileAttachment[] =>
  attachmentSlots.filter((attachment) => attachment !== null)

/**
 * Replaces by client id and keeps the position. An item that is no longer in the list is not added
 * again; the same array comes back.
 */
export function replaceOutboxItem(items: readonly OutboxItem[], item: OutboxItem): readonly OutboxItem[] {
  const at = items.findIndex(({ clientId }) => clientId === item.clientId)
  return at < 0 ? items : items.with(at, item)
}

/**
 * Tests for undefined and not for truth, because slot 0 is a valid place.
 */
const ownerOf = (items: readonly OutboxItem[], localId: string) =>
  items.find(({ slotByLocalId }) => slotByLocalId[localId] !== undefined)

export const outboxOwnsUpload = (items: readonly OutboxItem[], localId: string): boolean =>
  ownerOf(items, localId) !== undefined

export function outboxWithUploadResult(
  items: readonly OutboxItem[],
  localId: string,
  result: { failed: true } | { attachment: MobileAttachment },
): readonly OutboxItem[] {
  const item = ownerOf(items, localId)
  if (!item) return items
  const next =
    'attachment' in result
      ? outboxItemWithUpload(item, localId, result.attachment)
      : outboxItemWithUploadFailure(item, localId)
  // Returning the same array for a result that changed nothing lets a caller compare by identity.
  return next === item ? items : replaceOutboxItem(items, next)
}
