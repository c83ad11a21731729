/*
 * Builds three views of one message payload: a summary for headings, copying and opening, a body
 * model for the full viewer, and a short preview for cards. The preview is made from the other
 * two, so a change to a subtitle or an empty text shows there too. The summary and the body each
 * switch on the payload's kind and return null for a kind they do not know, and the preview is
 * null when either of them is.
 */
import { ellipsize } from 'tamber-shared/cut-text'
import { basenameRemotePath } from 'tamber-shared/remote-path'
import { memoizedTranslation } from '@/i18n/presentation-localizer'
import type { MessagePayload } from '../messages/message-payload'
import { formatDiffPayload, formatDiffStats } from '../tools/diff-payload'
import {
  describeInlineImage,
  isPayloadDesktopLocalMediaUrl,
  isPayloadDirectPreviewableUrl,
  payloadMediaKindLabel,
} from './payload-media'

export interface PayloadSummary {
  kind: MessagePayload['kind']
  kindLabel: string
  title: string
  subtitle?: string
  copyableText: string
  /**
   * Being set does not mean that the path can be opened; `openTarget` decides that.
   */
  sourcePath?: string
  openTarget?: { kind: 'file' | 'url'; value: string }
}
export interface PayloadBodyModel {
  kind: MessagePayload['kind']
  bodyText: string
  emptyText: string
  textMonospace: boolean
  /**
   * Of `diff`, `file`, `media` and `mermaid`, the one that matches `kind` is set; a text body has
   * none of them.
   */
  diff?: { filePath: string; sectionCount: number; stats: string }
  file?: { displayPath: string; sourcePath: string }
  media?: {
    canDirectOpen: boolean
    canInlineDirectImage: boolean
    canInlineDirectPlayer: boolean
    directPreviewable: boolean
    kindLabel: string
    needsRemoteFetch: boolean
    placeholderText: string
    remoteIdleText: string
    unsupportedText: string
  }
  mermaid?: { source: string }
}
/** What a card or chip shows of a payload. */
export interface PayloadPreview {
  title: string
  actionLabel: string
  previewText: string
  meta: string[]
}

const text = (key: string, values?: Record<string, unknown>) =>
  memoizedTranslation(`message.payloadPresentation.${key}`, values)

export function summarizeMessagePayload(payload: MessagePayload): PayloadSummary | null {
  const { kind, title = '' } = payload
  // The kind label is the raw kind in capitals and is not translated; media replace it below with
  // their own kind, such as `IMAGE`.
  const base = { kind, kindLabel: kind.toUpperCase(), title }
  switch (payload.kind) {
    case 'diff': {
      const { diff } = payload
      const sourcePath = diff.filePath
      const openTarget = { kind: 'file', value: sourcePath } as const
      return { ...base, subtitle: formatDiffStats(diff), copyableText: formatDiffPayload(diff), sourcePath, openTarget }
    }
    case 'file': {
      const path = payload.sourcePath
      // A stored copy keeps its path for the caller but offers nothing to copy or open, and has no
      // subtitle, so its storage name does not reach the card.
      if (payload.isStoredCopy) return { ...base, copyableText: '', sourcePath: path }
      // Without a path the body is all there is to copy, and there is no file to open.
      if (!path) return { ...base, copyableText: payload.body }
      return {
        ...base,
        subtitle: path,
        copyableText: path,
        sourcePath: path,
        openTarget: { kind: 'file', value: path },
      }
    }
    case 'media': {
      const { previewable, url } = payload.media
      // Spreading `false` adds nothing, so media that are not previewable have no `openTarget` key
      // at all.
      return {
        ...base,
        kindLabel: payload.media.kind.toUpperCase(),
        subtitle: text(previewable ? 'directPreview' : 'remoteFetchRequired'),
        copyableText: url,
        ...(previewable && { openTarget: { kind: 'url', value: url } }),
      }
    }
    case 'mermaid':
      return { ...base, subtitle: text('chartSource'), copyableText: payload.body }
    case 'text':
      return { ...base, copyableText: payload.body }
    default:
      return null
  }
}

export function summarizeMessagePayloadBody(payload: MessagePayload): PayloadBodyModel | null {
  const { kind, body } = payload
  switch (payload.kind) {
    case 'diff': {
      const { diff } = payload
      const model = { filePath: diff.filePath, sectionCount: diff.segments.length, stats: formatDiffStats(diff) }
      return { kind, bodyText: body, emptyText: text('noDiffContent'), textMonospace: true, diff: model }
    }
    case 'file': {
      const sourcePath = payload.sourcePath ?? ''
      // The first text that is not empty wins, so the viewer has a line to show even when both
      // path and body are empty.
      const displayPath = sourcePath || body || text('missingRemotePath')
      const emptyText = text('missingRemotePathSentence')
      return { kind, bodyText: body || sourcePath, emptyText, textMonospace: true, file: { displayPath, sourcePath } }
    }
    case 'media': {
      // An inline image is described by kind, type and size, which keeps its long base64 data out
      // of the body. Other media, and inline data that cannot be measured, show the body or else
      // the address.
      const bodyText = describeInlineImage(payload.media) ?? (body || payload.media.url)
      const emptyText = text('noMediaAddress')
      return { kind, bodyText, emptyText, textMonospace: false, media: mediaModel(payload.media) }
    }
    case 'mermaid':
      return { kind, bodyText: body, emptyText: text('emptyMermaid'), textMonospace: true, mermaid: { source: body } }
    case 'text':
      return { kind, bodyText: body, emptyText: text('noTextContent'), textMonospace: false }
    default:
      return null
  }
}

function mediaModel({ kind, url, previewable }: Extract<MessagePayload, { kind: 'media' }>['media']) {
  const canDirectOpen = isPayloadDirectPreviewableUrl(url)
  const directPreviewable = previewable && canDirectOpen
  // Fetching is for media that are not previewable and whose address is local to the desktop; with
  // any other address the placeholder says that they cannot be shown.
  const needsRemoteFetch = !previewable && isPayloadDesktopLocalMediaUrl(url)
  const unsupportedText = text(previewable ? 'mediaAddressOnlySentence' : 'mediaCannotPreviewSentence')
  const remoteIdleText = text('remoteMediaPreparing')
  // Whatever is not an image goes to the player, so audio and video share one flag, and the two
  // inline flags are never both true.
  return {
    canDirectOpen,
    canInlineDirectImage: kind === 'image' && directPreviewable,
    canInlineDirectPlayer: kind !== 'image' && directPreviewable,
    directPreviewable,
    kindLabel: payloadMediaKindLabel(kind),
    needsRemoteFetch,
    placeholderText: needsRemoteFetch ? remoteIdleText : unsupportedText,
    remoteIdleText,
    unsupportedText,
  }
}

const PREVIEW_LENGTH = 600

export function summarizeMessagePayloadPreview(
  payload: MessagePayload,
  { maxPreviewChars = PREVIEW_LENGTH }: { maxPreviewChars?: number } = {},
): PayloadPreview | null {
  const summary = summarizeMessagePayload(payload)
  const body = summarizeMessagePayloadBody(payload)
  if (!summary || !body) return null
  // A diff's title is its whole file path, so the card shortens it to the file name and keeps the
  // full title if no name comes out.
  return {
    title: payload.kind === 'diff' ? basenameRemotePath(summary.title) || summary.title : summary.title,
    actionLabel: text(payload.kind === 'text' ? 'viewAll' : 'open'),
    previewText: ellipsize(body.bodyText.trim() || body.emptyText, maxPreviewChars),
    meta: [summary.kindLabel, ...(summary.subtitle ? [summary.subtitle] : [])],
  }
}
