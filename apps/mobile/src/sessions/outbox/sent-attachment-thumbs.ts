import type { MessageAttachment } from '../presentation/message-payload'

/** The picture that this phone kept of an image which it uploaded. None are kept yet. */
export function getSentAttachmentThumbUri(_reference: string | null | undefined): string | null {
  return null
}

/** An uploaded image as this phone still holds it, in place of the reference by which others fetch it. */
export function applySentAttachmentThumbOverlay(attachment: MessageAttachment): MessageAttachment {
  const uri = attachment.kind === 'image' && !attachment.previewable ? getSentAttachmentThumbUri(attachment.uri) : null
  return uri ? { ...attachment, uri, previewable: true } : attachment
}

export const sentImageGalleryKey = (clientId: string, attachmentId: string): string =>
  `${clientId}-attachment:${attachmentId}`
