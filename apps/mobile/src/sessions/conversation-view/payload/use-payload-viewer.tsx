import { type ReactNode, useCallback, useState } from 'react'
import { ImageLightbox } from '@/files/lightbox/image-lightbox'
import type { FileSource } from '@/files/transfers/file-source'
import { createResolvedSource } from '@/files/transfers/resolved-source'
import { showFile } from '@/files/transfers/shown-file'
import type { MessagePayload } from '../../presentation/messages/message-payload'
import type { ResolveRemoteMedia } from '../media/use-shown-picture'
import { MessagePayloadModal } from './message-payload-modal'
import type { TextFileReader } from './use-remote-text-file-preview'

interface PayloadViewerOptions {
  /** A file of the computer by its path or address; without it only what the web holds can be opened. */
  fileOf?: (source: string, name?: string) => FileSource
  onReadTextFilePreview?: TextFileReader
  onResolveRemoteMedia?: ResolveRemoteMedia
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

/** Opens whatever the user taps in a conversation, in the viewer for its kind. The host stands anywhere around it. */
export function usePayloadViewer({ fileOf, ...remote }: PayloadViewerOptions): {
  open: (payload: MessagePayload) => void
  host: ReactNode
} {
  const [payload, setPayload] = useState<MessagePayload | null>(null)
  const open = useCallback(
    (opened: MessagePayload) => {
      const file = fileOfPayload(opened, fileOf)
      if (file) showFile(file, opened.kind === 'media' ? opened.media.mimeType : undefined)
      else setPayload(opened)
    },
    [fileOf],
  )
  const close = useCallback(() => setPayload(null), [])
  const { onReadTextFilePreview, onResolveRemoteMedia } = remote
  if (payload?.kind === 'media') {
    const { title = '', media } = payload
    const images = [{ key: media.url, title, url: media.url, payload }]
    return { open, host: <ImageLightbox images={images} onResolveRemoteMedia={onResolveRemoteMedia} onClose={close} /> }
  }
  return {
    open,
    host: <MessagePayloadModal payload={payload} onClose={close} onReadTextFilePreview={onReadTextFilePreview} />,
  }
}
