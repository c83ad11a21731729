/*
 * Turns a media payload's address, kind and action buttons into short display texts. The notice
 * lists the buttons through their label function, and the description of an inline image ends with
 * that notice, after its kind, type and size. Empty parts are dropped before joining, so media
 * without actions leave no stray separator.
 */
import { cutUnits } from 'tamber-shared/cut-text'
import type { MediaActionButton, PayloadMedia } from 'tamber-shared/tool-calls/tool-result-payload'
import { memoizedTranslation as text } from '@/i18n/presentation-localizer'

export { isDesktopLocalMediaUrl as isPayloadDesktopLocalMediaUrl } from '@/files/transfers/media-urls'

export function isPayloadDirectPreviewableUrl(value: unknown): boolean {
  return typeof value === 'string' && /^(?:https?:\/\/|data:image\/)/.test(value)
}

export function payloadMediaKindLabel(kind: unknown): string {
  return text(`message.payloadPresentation.${kind === 'image' || kind === 'video' ? kind : 'audio'}`)
}

const UPSCALE_LETTERS: Record<string, string> = { upsample: 'U', variation: 'V' }

/**
 * A blank label or emoji counts as missing, and the id is read last. `x::JOB::upsample::2` splits
 * into the marker `JOB`, the action `upsample` and the position `2`, which gives `U2`.
 */
export function formatMediaActionButtonLabel({ label, emoji, customId }: MediaActionButton): string {
  if (label?.trim()) return label
  if (emoji?.trim()) return emoji
  const [, marker, action, position] = customId.split('::')
  if (marker !== 'JOB' || action === undefined || position === undefined) return cutUnits(customId, 16)
  if (action === 'reroll') return 'Reroll'
  // The own-key check keeps an action such as `constructor` from finding a property that every
  // object inherits.
  return Object.hasOwn(UPSCALE_LETTERS, action) ? `${UPSCALE_LETTERS[action]}${position}` : cutUnits(action, 12)
}

/** Names what the computer offers; the phone never triggers it. */
export function formatMediaActionNotice({ actions }: Pick<PayloadMedia, 'actions'>): string {
  if (!actions || actions.buttons.length === 0) return ''
  return [
    text('message.payloadPresentation.mediaActionsAvailable'),
    text('message.payloadPresentation.availableActions', {
      actions: actions.buttons.map(formatMediaActionButtonLabel).join(' / '),
    }),
    text('message.payloadPresentation.mediaActionsDesktopOnly'),
  ].join('\n')
}

const INLINE_IMAGE = /^data:image\/([^;,]+)(?:;[^,]*)?,/

export function formatBytes(bytes: number): string {
  if (bytes < 1_024) return `${bytes} B`
  const written = (value: number) => (value < 10 ? value.toFixed(1) : String(Math.round(value)))
  const kilobytes = written(bytes / 1_024)
  // The rounded number decides the unit: 1,048,575 bytes round to 1024 KB, so they are written as
  // `1.0 MB`.
  return Number(kilobytes) < 1_024 ? `${kilobytes} KB` : `${written(bytes / 1_024 / 1_024)} MB`
}

/** A picture that travels as text reads as its kind and size; null for every other address. */
export function describeInlineImage(media: PayloadMedia): string | null {
  const head = INLINE_IMAGE.exec(media.url)
  if (!head) return null
  const data = media.url.slice(head[0].length).replace(/\s+/g, '')
  // Data with characters outside base64, such as raw SVG markup, get no size estimate, and the
  // caller falls back to other text.
  if (!/^[A-Za-z0-9+/=]*$/.test(data)) return null
  const padding = data.endsWith('==') ? 2 : data.endsWith('=') ? 1 : 0
  // Four base64 characters hold three bytes, less the padding: 2,048 characters ending in `==`
  // make 1,536 - 2 = 1,534 bytes.
  const bytes = Math.max(0, Math.floor((data.length * 3) / 4) - padding)
  const type = (head[1] as string).trim().toUpperCase() || 'IMAGE'
  const kind = text('message.payloadPresentation.inlineMediaData', { kind: payloadMediaKindLabel(media.kind) })
  return [kind, type, formatBytes(bytes), formatMediaActionNotice(media)].filter(Boolean).join(' · ')
}
