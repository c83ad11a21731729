import { isPeerAttachmentRef } from 'tamber-shared/attachments'
import { i18n } from '@/i18n/i18n'
import { WordedError } from '@/lib/coded-error'
import type { Store } from '@/lib/store'
import type { MobileAttachment } from '../../outbox/attachments/attachment-record'
import type { ClaimedUpload } from '../../outbox/records/outbox-item'
import type { OutboxRecord, RetainedUpload } from '../../outbox/records/outbox-record'
import { outboxAttachmentNeedsLocalBytes, retainOutboxFile } from '../../outbox/records/retained-files'
import type { ComposerAttachmentIntake } from './attachment-intake'
import type { ComposerContents } from './composer-contents'

/** What goes out with one message. End it with `commit` or `release`. */
export interface ClaimedAttachments {
  /** These four go into `buildOutboxItem` as they are. */
  readyAttachments: MobileAttachment[]
  readyPreviews: (string | null)[]
  claimedUploads: ClaimedUpload[]
  attachmentOrder?: readonly number[]
  /** Some went straight to another computer: this one gets them only when they are uploaded again. */
  lieElsewhere(deviceId: string): boolean
  /** Copies the files into the outbox; the result is the `uploads` of the record that is about to be added. */
  retain(record: Pick<OutboxRecord, 'accountId' | 'deviceId' | 'storageSessionId' | 'item'>): Promise<RetainedUpload[]>
  /** The outbox has the message: the composer lets go of what went with it. */
  commit(): void
  /** The message was not accepted: all stays in the composer. */
  release(): void
}

/** For a message that goes out while other files wait in the composer, or that has none. */
export const NOTHING_ATTACHED: ClaimedAttachments = {
  ...{ readyAttachments: [], readyPreviews: [], claimedUploads: [], lieElsewhere: () => false },
  retain: async () => [],
  commit: () => undefined,
  release: () => undefined,
}

/** Uploads that are not through, or have failed, go along: the outbox sends them from its own copies. */
export function claimAttachments(
  intake: ComposerAttachmentIntake,
  contents: Store<ComposerContents>,
  letGo: (ids: readonly string[]) => void,
): ClaimedAttachments {
  const { attachments, previews, borrowed = new Set<string>() } = contents.get()
  const uploads = intake.claimPendingUploads()
  // A picture whose marked copy is still on its way gives it its place.
  const isReplaced = ({ id }: MobileAttachment) =>
    uploads.some(({ replacesAttachmentId }) => replacesAttachmentId === id)
  const ready = attachments.filter((attachment) => !isReplaced(attachment))
  const slotOf = (attachment: MobileAttachment) =>
    isReplaced(attachment)
      ? ready.length + uploads.findIndex(({ replacesAttachmentId }) => replacesAttachmentId === attachment.id)
      : ready.indexOf(attachment)
  const attachmentOrder = [...new Set([...attachments.map(slotOf), ...uploads.map((_, at) => ready.length + at)])]
  // Out of the composer at once, like the text: a second tap must not send them again.
  contents.set({ attachments: [], previews: {} })
  const end = (taken: boolean) => {
    for (const upload of uploads) upload.end(taken)
  }
  return {
    attachmentOrder,
    readyAttachments: ready,
    readyPreviews: ready.map(({ id }) => previews[id] ?? null),
    claimedUploads: uploads.map(({ localId, kind, previewUri, name }) => ({ localId, kind, previewUri, name })),
    lieElsewhere: (deviceId) =>
      ready.some(({ id, path }) => isPeerAttachmentRef(path) && intake.getUploadedSource(id)?.deviceId !== deviceId),
    async retain(record) {
      const kept: RetainedUpload[] = []
      for (const [slot, attachment] of record.item.attachmentSlots.entries()) {
        const source = attachment && intake.getUploadedSource(attachment.id)
        if (source) kept.push(await retainOutboxFile(record, slot, source))
        else if (attachment && outboxAttachmentNeedsLocalBytes(attachment))
          throw new WordedError(i18n.t('session.screen.attachmentsNotCarriedBack', { count: 1 }))
      }
      for (const { localId, prepare } of uploads) {
        const { mimeType = '', ...source } = await prepare()
        const slot = record.item.slotByLocalId[localId]
        if (slot !== undefined) kept.push(await retainOutboxFile(record, slot, { ...source, mimeType }))
      }
      return kept
    },
    commit() {
      end(true)
      letGo(attachments.map(({ id }) => id))
      for (const attachment of attachments)
        if (isReplaced(attachment) && !borrowed.has(attachment.id)) intake.discardUploaded(attachment)
    },
    release() {
      end(false)
      contents.set((since) => ({
        attachments: [...attachments, ...since.attachments],
        previews: { ...previews, ...since.previews },
        borrowed: new Set([...borrowed, ...(since.borrowed ?? [])]),
      }))
    },
  }
}
