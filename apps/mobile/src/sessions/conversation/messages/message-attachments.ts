/*
 * Prepares a message's attachments for display: SVG files are turned into image attachments with
 * an address that can be loaded, and a list is split into pictures and everything else. Convert
 * before splitting, because the split looks at the kind alone.
 */
import type { MessageAttachment } from '../../presentation/messages/message-payload'
import {
  isMobileMarkdownImageDirectUrl,
  mobileMarkdownImageUrlForWorkdir,
} from '../../rich-text/markdown/markdown-images'

/** Where a conversation works; pictures within that folder are named relative to it. */
export interface ConversationPlace {
  workdir?: string | null
  remoteHostId?: string | null
  sessionId?: string | null
}

const SVG = 'image/svg+xml'
/**
 * Parameters and letter case are ignored, so "Image/SVG+XML; charset=utf-8" counts. The file name
 * decides when the type is missing or says something else.
 */
const isSvg = ({ mimeType = '', name }: MessageAttachment) =>
  (mimeType.split(';', 1)[0] as string).trim().toLowerCase() === SVG || /\.svg$/i.test(name)

/** A drawing that came as a file is shown as a picture. */
export function svgAttachmentForDisplay(
  attachment: MessageAttachment,
  messageKey: string,
  { workdir, remoteHostId, sessionId }: ConversationPlace,
): MessageAttachment {
  const path = attachment.path || attachment.uri
  if (attachment.kind !== 'file' || !path || !isSvg(attachment)) return attachment
  const uri = mobileMarkdownImageUrlForWorkdir(path, workdir, messageKey, remoteHostId, sessionId)
  // Without a usable address the attachment stays a file; otherwise a changed copy is returned and
  // the original is left alone.
  if (!uri) return attachment
  return { ...attachment, kind: 'image', mimeType: SVG, uri, previewable: isMobileMarkdownImageDirectUrl(uri) }
}

export function partitionMessageAttachments<Attachment extends Pick<MessageAttachment, 'kind'>>(
  attachments: readonly Attachment[],
): { imageAttachments: Attachment[]; fileAttachments: Attachment[] } {
  return {
    imageAttachments: attachments.filter(({ kind }) => kind === 'image'),
    fileAttachments: attachments.filter(({ kind }) => kind !== 'image'),
  }
}
