import { type ReactNode, useCallback, useState } from 'react'
import { ImageLightbox } from '@/files/lightbox/image-lightbox'
import type { FileSource } from '@/files/transfers/file-source'
import { createResolvedSource } from '@/files/transfers/resolved-source'
import { showFile } from '@/files/transfers/shown-file'
import type { GalleryImage } from '../../conversation/messages/gallery-images'
import { galleryImageIndexForPayload, lightboxImagesForPayload } from '../../conversation/messages/lightbox'
import type { MediaPayload, MessagePayload } from '../../presentation/messages/message-payload'
import type { ResolveRemoteMedia } from '../media/use-shown-picture'
import { MessagePayloadModal } from './message-payload-modal'
import type { TextFileReader } from './use-remote-text-file-preview'

interface PayloadViewerOptions {
  /** A file of the computer by its path or address; without it only what the web holds can be opened. */
  fileOf?: (source: string, name?: string) => FileSource
  onReadTextFilePreview?: TextFileReader
  onResolveRemoteMedia?: ResolveRemoteMedia
  /** All pictures of the conversation, in their order: from the one that was touched the user turns to its neighbours. */
  galleryOf?: () => readonly GalleryImage[]
}

const isOnTheWeb = (url: string) => /^(https?|data|file|blob):/i.test(url)

/** Everything that plays or is read; pictures have a gallery. */
function fileOfPayload(payload: MessagePayload, fileOf: PayloadViewerOptions['fileOf']): FileSource | null {
  if (payload.kind === 'file') return (payload.sourcePath && fileOf?.(payload.sourcePath, payload.title)) || null
  if (payload.kind !== 'media' || payload.media.kind === 'image') return null
  const { url, mimeType } = payload.media
  const name = payload.title ?? ''
  return isOnTheWeb(url) ? createResolvedSource(name, () => ({ url, mimeType })) : (fileOf?.(url, name) ?? null)
}

/** The pictures that came with the one that was touched, and which of them that is. */
function pagesOf(payload: MediaPayload, gallery: readonly GalleryImage[]) {
  // Films play in a viewer of their own.
  const around = lightboxImagesForPayload(gallery, payload).filter((image) => image.payload.media.kind === 'image')
  const images = around.length > 0 ? around : lightboxImagesForPayload([], payload, { allowFallback: true })
  return {
    images: images.map(({ previewUri, ...image }) => ({ ...image, thumbnail: previewUri })),
    initialImageKey: images[galleryImageIndexForPayload(images, payload)]?.key,
  }
}

/** Opens whatever the user taps in a conversation, in the viewer for its kind. The host stands anywhere around it. */
export function usePayloadViewer({ fileOf, galleryOf, ...remote }: PayloadViewerOptions): {
  open: (payload: MessagePayload) => void
  host: ReactNode
} {
  const [payload, setPayload] = useState<MessagePayload | null>(null)
  const [pages, setPages] = useState<ReturnType<typeof pagesOf> | null>(null)
  const open = useCallback(
    (opened: MessagePayload) => {
      const file = fileOfPayload(opened, fileOf)
      if (file) showFile(file, opened.kind === 'media' ? opened.media.mimeType : undefined)
      else if (opened.kind === 'media') setPages(pagesOf(opened, galleryOf?.() ?? []))
      else setPayload(opened)
    },
    [fileOf, galleryOf],
  )
  const close = useCallback(() => {
    setPayload(null)
    setPages(null)
  }, [])
  const { onReadTextFilePreview, onResolveRemoteMedia } = remote
  if (pages)
    return { open, host: <ImageLightbox {...pages} onResolveRemoteMedia={onResolveRemoteMedia} onClose={close} /> }
  return {
    open,
    host: <MessagePayloadModal payload={payload} onClose={close} onReadTextFilePreview={onReadTextFilePreview} />,
  }
}
