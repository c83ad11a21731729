/*
 * Remembers which upload has its picture open and builds the lightbox for it. The state holds the
 * upload's localId even after it has become an attachment, and each render looks up anew where the
 * picture lies. The caller starts it with open and renders host.
 */
import { type ReactNode, useState } from 'react'
import { ImageLightbox } from '@/files/lightbox/image-lightbox'
import type { MobileAttachment } from '../../../outbox/attachments/attachment-record'
import type { PendingAttachmentUpload } from '../uploads/upload-candidate'
import { attachmentLightboxImage } from './attachment-lightbox-image'

interface PendingImagePreviewOptions {
  attachments: readonly MobileAttachment[]
  previews: Readonly<Record<string, string>>
  pendingUploads: readonly PendingAttachmentUpload[]
  /** The attachment that an upload has become. */
  getUploadedAttachmentId: (localId: string) => string | undefined
}

/** Shows a picture while it is uploaded, and goes on showing it afterwards. */
export function useComposerPendingImagePreview(options: PendingImagePreviewOptions) {
  const { attachments, previews, pendingUploads, getUploadedAttachmentId } = options
  const [openId, open] = useState<string | null>(null)
  const uploadedId = openId === null ? undefined : getUploadedAttachmentId(openId)
  const uploaded = attachments.find(({ id }) => id === uploadedId)
  const pending = pendingUploads.find(({ localId }) => localId === openId)
  const url = uploaded ? previews[uploaded.id] : pending?.previewUri
  // The key stays the localId when the upload turns into an attachment, so the lightbox keeps its
  // image while only url and name may change. Without a url there is no item, and active is false.
  const item = openId && url ? attachmentLightboxImage(openId, (uploaded ?? pending)?.name ?? '', url) : null
  const host: ReactNode = item && (
    <ImageLightbox images={[item]} initialImageKey={item.key} onClose={() => open(null)} />
  )
  return { open, active: item !== null, host }
}
