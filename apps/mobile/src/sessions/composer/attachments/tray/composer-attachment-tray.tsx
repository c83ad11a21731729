/*
 * Lays everything out in one wrapping row: attachments first, then pending uploads, then a spinner
 * card for each expected paste. The props are split into data, which is used here, and actions,
 * which are spread unchanged onto the attachment and upload rows. Those rows report back by id
 * alone.
 */
import { View } from 'react-native'
import { spacing } from '@/theme/tokens'
import type { MobileAttachment } from '../../../outbox/attachments/attachment-record'
import type { PendingAttachmentUpload } from '../uploads/upload-candidate'
import { AttachmentCard, AttachmentChip } from './attachment-rows'
import { PendingUploadCard, PendingUploadChip } from './pending-upload-rows'
import { PastePlaceholderCard } from './tray-parts'

export interface TrayActions {
  onRemove: (id: string) => void
  onPreview: (id: string) => void
  /**
   * The pending callbacks take the localId of an upload, not an attachment's id. They are
   * optional, and the rows call them with ?. so that a tap without a callback does nothing.
   */
  onPreviewPending?: (localId: string) => void
  onRemovePending?: (localId: string) => void
  onRetryPending?: (localId: string) => void
  removeDisabled?: boolean
  removeDisabledReason?: string
  testIDPrefix: string
}

export interface ComposerAttachmentTrayProps extends TrayActions {
  attachments: readonly MobileAttachment[]
  /** A picture on this phone for an attachment's id. */
  previews: Readonly<Record<string, string>>
  pendingUploads?: readonly PendingAttachmentUpload[]
  pastePlaceholderCount?: number
}

/** What will go with the next message. */
export function ComposerAttachmentTray(props: ComposerAttachmentTrayProps) {
  const { attachments, previews, pendingUploads = [], pastePlaceholderCount = 0, ...actions } = props
  const { testIDPrefix } = actions
  // All three sources must be empty before the tray disappears; a single paste placeholder keeps
  // it.
  if (attachments.length + pendingUploads.length + pastePlaceholderCount === 0) return null
  return (
    <View style={{ flexDirection: 'row', flexWrap: 'wrap', gap: spacing.sm }} testID={`${testIDPrefix}.attachmentTray`}>
      {attachments.map((attachment) => {
        // An image without a preview falls back to the chip, like every other category, so a card
        // is never drawn without its picture.
        const preview = attachment.category === 'image' ? previews[attachment.id] : undefined
        return preview ? (
          <AttachmentCard key={attachment.id} attachment={attachment} preview={preview} {...actions} />
        ) : (
          <AttachmentChip key={attachment.id} attachment={attachment} {...actions} />
        )
      })}
      {pendingUploads.map((upload) => {
        const Row = upload.kind === 'image' ? PendingUploadCard : PendingUploadChip
        return <Row key={upload.localId} upload={upload} {...actions} />
      })}
      {Array.from({ length: pastePlaceholderCount }, (_, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the places of a paste have nothing else that tells them apart
        <PastePlaceholderCard key={at} testID={`${testIDPrefix}.attachmentPastePlaceholder`} />
      ))}
    </View>
  )
}
