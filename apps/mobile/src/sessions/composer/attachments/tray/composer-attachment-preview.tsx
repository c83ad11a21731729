/*
 * Shows the selected attachment in the lightbox if it is among the images, and otherwise in the
 * remote preview, which gets its content through a resolve callback. That callback turns the
 * attachment's url or path into something to show, directly where possible and through the
 * caller's resolver where not. If no attachment has the selected id, nothing is drawn.
 */
import { useCallback } from 'react'
import { ImageLightbox } from '@/files/lightbox/image-lightbox'
import type { LightboxAnnotation, LightboxImage } from '@/files/lightbox/lightbox-types'
import { RemoteAttachmentPreview, type ResolvedPreview } from '@/files/remote-attachment-preview'
import { CodedError } from '@/lib/coded-error'
import type { MobileAttachment } from '../../../outbox/attachments/attachment-record'
import { isPayloadDirectPreviewableUrl } from '../../../presentation/media/payload-media'

/** Fetches what only its computer or the storage holds. */
export type ResolveRemoteFile = (
  request: { kind: 'file'; url: string; previewable: false },
  options: { front: true; signal: AbortSignal },
) => Promise<ResolvedPreview>

interface ComposerAttachmentPreviewProps {
  attachments: readonly MobileAttachment[]
  /** Those that can be shown as pictures, each under its attachment's id. */
  images: readonly LightboxImage[]
  selectedId: string | null
  annotation?: LightboxAnnotation
  resolveRemoteMedia?: ResolveRemoteFile
  onClose: () => void
}

export async function resolveAttachmentPreview(
  { url, path, mimeType }: Pick<MobileAttachment, 'url' | 'path' | 'mimeType'>,
  signal: AbortSignal,
  resolve?: ResolveRemoteFile,
): Promise<ResolvedPreview> {
  // The url comes first; the path serves only when there is none.
  const source = url || path
  if (!source) throw new CodedError('MEDIA_SOURCE_MISSING')
  if (isPayloadDirectPreviewableUrl(source)) return { url: source, mimeType }
  if (!resolve) throw new CodedError('MEDIA_UNAVAILABLE')
  // A path that starts with a slash is wrapped in an address and encoded, so /tmp/a b.png travels
  // as %2Ftmp%2Fa%20b.png. Other sources reach the resolver as they are.
  const address = source.startsWith('/') ? `zqt-file://open?path=${encodeURIComponent(source)}` : source
  return resolve({ kind: 'file', url: address, previewable: false }, { front: true, signal })
}

/** An attachment as the user tapped it in the tray. Pictures can be drawn on. */
export function ComposerAttachmentPreview(props: ComposerAttachmentPreviewProps) {
  const { attachments, images, selectedId, annotation, resolveRemoteMedia, onClose } = props
  const attachment = attachments.find(({ id }) => id === selectedId)
  // Hooks must run on every render, so this stands before the early return below and has to deal
  // with a missing attachment itself.
  const resolve = useCallback(
    async (signal: AbortSignal) => {
      if (!attachment) throw new CodedError('MEDIA_SOURCE_MISSING')
      return resolveAttachmentPreview(attachment, signal, resolveRemoteMedia)
    },
    [attachment, resolveRemoteMedia],
  )
  if (!attachment) return null
  const { id, name } = attachment
  // The key ties the lightbox to the selected id: another picture mounts a fresh lightbox instead
  // of inheriting the state of the last one.
  return images.some(({ key }) => key === id) ? (
    <ImageLightbox key={id} images={images} initialImageKey={id} annotation={annotation} onClose={onClose} />
  ) : (
    <RemoteAttachmentPreview title={name} resolve={resolve} onClose={onClose} />
  )
}
