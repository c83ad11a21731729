import { CodedError } from '@/lib/coded-error'
import type { MessagePayload } from '../messages/message-payload'
import { isPayloadDirectPreviewableUrl } from './payload-media'

/** Gets a file of the computer as something that can be shown. */
export type ResolveMedia<Resolved> = (
  media: { kind: 'file'; url: string; previewable: false },
  options: { front: true; signal?: AbortSignal },
) => Promise<Resolved>

/** The scheme of an address. A single letter is the drive of a Windows path. */
const SCHEME = /^[a-z][a-z0-9+.-]+:/i

export async function resolveAttachmentPreviewSource<Resolved>(
  payload: Extract<MessagePayload, { kind: 'media' | 'file' }>,
  resolve: ResolveMedia<Resolved>,
  signal?: AbortSignal,
): Promise<Resolved | { url: string; mimeType?: string }> {
  if (payload.kind === 'media') {
    const { url, mimeType, previewable } = payload.media
    if (previewable && (isPayloadDirectPreviewableUrl(url) || /^data:audio\//i.test(url)))
      return { url, ...(mimeType && { mimeType }) }
  }
  const source = payload.kind === 'file' ? payload.sourcePath : payload.media.url
  if (!source) throw new CodedError('MEDIA_SOURCE_MISSING', 'This attachment names no file')
  const url = SCHEME.test(source) ? source : `zqt-file://open?path=${encodeURIComponent(source)}`
  return resolve({ kind: 'file', url, previewable: false }, { front: true, signal })
}
