import { basenameRemotePath } from 'tamber-shared/remote-path'
import type { PayloadMedia } from 'tamber-shared/tool-calls/tool-result-payload'
import { memoizedTranslation as text } from '@/i18n/presentation-localizer'
import { formatMediaActionNotice, isPayloadDesktopLocalMediaUrl } from '../media/payload-media'
import { formatDiffPayload } from '../tools/diff-payload'
import type { ToolDiff } from '../tools/tool-diff'

/** What the viewer shows of a thing that does not fit in a bubble. */
export type MessagePayload =
  | { kind: 'text'; title: string; body: string }
  | { kind: 'diff'; title: string; diff: ToolDiff; body: string }
  | MediaPayload
  | FilePayload
  | { kind: 'mermaid'; title: string; body: string }
export interface FilePayload {
  kind: 'file'
  title: string
  body: string
  sourcePath?: string
  /** It came with a message, and is kept under a name that tells nobody anything. */
  isStoredCopy?: boolean
}
export interface MediaPayload {
  kind: 'media'
  title?: string
  media: PayloadMedia
  body: string
  /** Names a picture that was sent from here, whatever its address is by now. */
  galleryImageKey?: string
  /** The place of a picture among those of an input that is still on its way. */
  galleryImageSlot?: number
}

/** A file or picture that came with a message. */
export interface MessageAttachment {
  kind: string
  name: string
  uri?: string
  path?: string
  mimeType?: string
  sha256?: string
  previewable: boolean
}

export const buildTextPayload = (title: string, body: string): MessagePayload => ({ kind: 'text', title, body })

export function buildDiffPayload(diff: ToolDiff): MessagePayload {
  return { kind: 'diff', title: diff.filePath, diff, body: formatDiffPayload(diff) }
}

export function buildMediaPayload(media: PayloadMedia, title?: string): MediaPayload {
  const address = media.previewable
    ? media.url
    : `${text('message.payloadPresentation.remoteFetchBody')}\n\n${media.url}`
  const body = [address, formatMediaActionNotice(media)].filter(Boolean).join('\n\n')
  return { kind: 'media', ...(title !== undefined && { title }), media, body }
}

export function buildFilePayload(title: string, path?: string): FilePayload {
  if (!path) return { kind: 'file', title, body: text('message.payloadPresentation.missingRemotePath') }
  return { kind: 'file', title, body: path, sourcePath: path }
}

export function buildMermaidPayload(source: string): MessagePayload {
  return { kind: 'mermaid', title: text('message.payloadPresentation.mermaidSourceTitle'), body: source }
}

/** The output of a tool call; none for a call without any. */
export function buildToolResultPayload(tool: { label: string; secondaryBody?: string }): MessagePayload | null {
  if (!tool.secondaryBody) return null
  return buildTextPayload(text('message.renderer.toolOutputTitle', { label: tool.label || 'tool' }), tool.secondaryBody)
}

function playableKind(mimeType: string | undefined): 'video' | 'audio' | null {
  const type = (mimeType ?? '').trim().toLowerCase()
  if (type.startsWith('video/')) return 'video'
  return type.startsWith('audio/') ? 'audio' : null
}

export function buildAttachmentPayload(attachment: MessageAttachment): MessagePayload {
  const { kind, name, uri, previewable, mimeType } = attachment
  const media = (mediaKind: PayloadMedia['kind'], url: string) =>
    buildMediaPayload({ kind: mediaKind, url, title: name, previewable, ...(mimeType && { mimeType }) }, name)
  if (kind === 'image' && uri) return media('image', uri)
  const path = attachment.path || uri
  const playable = playableKind(mimeType)
  if (playable && path && isPayloadDesktopLocalMediaUrl(path)) return media(playable, path)
  const isStoredCopy = path !== undefined && basenameRemotePath(path) !== name
  return { ...buildFilePayload(name, path), ...(isStoredCopy && { isStoredCopy }) }
}
