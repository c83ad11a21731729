/*
 * Turns a stored outbox item into what a row shows of it. Slots are walked in order and parted by
 * their metadata into thumbnails and file names, while the counts are taken over all slots.
 * Failure comes from the item's phase for the row, and from the failed uploads for a single
 * picture.
 */
import { i18n } from '@/i18n/i18n'
import type { OutboxItem } from '../records/outbox-item'

export interface OutboxThumbnail {
  /** Also the picture's name in the viewer. */
  key: string
  uri: string | null
  /**
   * Null until the slot has its attachment.
   */
  ossRef: string | null
  uploading: boolean
  failed?: true
}

/** What a pending row shows of an input. */
export interface OutboxDisplayItem
  extends Pick<
    OutboxItem,
    'clientId' | 'text' | 'quotesEncoded' | 'pastedTextRanges' | 'slashCommandRanges' | 'replyQuote'
  > {
  /**
   * Covers pictures and files alike, so it equals the thumbnails plus `fileCount`.
   */
  attachmentCount: number
  uploadedCount: number
  thumbnails: OutboxThumbnail[]
  fileCount: number
  fileNames: string[]
  failed: boolean
  dispatching?: true
  errorText: string | null
}

/** Names the picture through its whole way, so that a viewer stays on it. */
export const outboxSlotImageKey = (clientId: string, slot: number): string => `${clientId}-slot-${slot}`

export function outboxDisplayItem(item: OutboxItem): OutboxDisplayItem {
  const { clientId, attachmentSlots, slotMeta, slotByLocalId, failedIds, failedUploadSlot, phase } = item
  const isFailed = phase === 'failed'
  // Failed uploads are recorded by local id, and the map leads each back to its slot. A slot noted
  // directly in `failedUploadSlot` counts only once the whole item has failed.
  const failedSlots = new Set(failedIds.map((localId) => slotByLocalId[localId]))
  if (isFailed && failedUploadSlot !== undefined) failedSlots.add(failedUploadSlot)
  const thumbnails: OutboxThumbnail[] = []
  const fileNames: string[] = []
  for (const [slot, attachment] of attachmentSlots.entries()) {
    const meta = slotMeta[slot]
    // A slot without metadata is treated as a file. Its name falls back from the attachment to the
    // metadata and then to a general label.
    if (meta?.kind !== 'image') {
      fileNames.push(attachment?.name || meta?.name || i18n.t('message.queue.attachmentMessage'))
      continue
    }
    // The slot number counts files too: for input `a` with a file and then a picture, the first
    // thumbnail has the key `a-slot-1`. A slot that has its attachment shows neither uploading nor
    // failed.
    thumbnails.push({
      key: outboxSlotImageKey(clientId, slot),
      uri: meta.previewUri,
      ossRef: attachment ? (attachment.url ?? attachment.path) : null,
      uploading: !attachment && !isFailed,
      ...(!attachment && failedSlots.has(slot) && { failed: true }),
    })
  }
  // Reaches the row only when the item has failed and has no `enqueueError` of its own.
  const uploadError = failedIds.length > 0 ? i18n.t('session.row.attachmentUploadFailed') : null
  return {
    clientId,
    text: item.text,
    quotesEncoded: item.quotesEncoded,
    pastedTextRanges: item.pastedTextRanges,
    slashCommandRanges: item.slashCommandRanges,
    ...(item.replyQuote && { replyQuote: item.replyQuote }),
    attachmentCount: attachmentSlots.length,
    uploadedCount: attachmentSlots.filter((attachment) => attachment !== null).length,
    thumbnails,
    fileCount: fileNames.length,
    fileNames,
    failed: isFailed,
    ...(phase === 'dispatching' && { dispatching: true }),
    errorText: isFailed ? (item.enqueueError ?? uploadError) : null,
  }
}
