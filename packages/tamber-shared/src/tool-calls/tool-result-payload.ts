import { asRecord, parseJson, readFitting, readName, type UnknownRecord } from '../read-record.ts'

export type PayloadMediaKind = 'image' | 'video' | 'audio'
export interface MediaActionButton {
  customId: string
  label?: string
  emoji?: string
}
/** What a computer offers to do next with a picture that it made. */
export interface MediaActions {
  provider: 'mivo'
  jobId: string
  buttons: MediaActionButton[]
}
export interface PayloadMedia {
  kind: PayloadMediaKind
  url: string
  title?: string
  /** The phone may show the address as it is, without fetching it from a computer. */
  previewable: boolean
  actions?: MediaActions
  mimeType?: string
}

/** The record that a tool's result text holds; a wrapped result and its wrapper read as one. */
export function parseToolResultPayload(text: string): UnknownRecord | null {
  const outer = asRecord(parseJson(text))
  const result = outer?.ok === true ? asRecord(outer.result) : null
  if (!result) return outer
  return { ...result, ...outer, ...(result._zqt_render_image === false && { _zqt_render_image: false }) }
}

const SCHEME_KINDS: Record<string, PayloadMediaKind> = {
  'zqt-image://': 'image',
  'zqt-video://': 'video',
  'zqt-audio://': 'audio',
}
const EXTENSION_KINDS = new Map<string, PayloadMediaKind>([
  ...['png', 'jpg', 'jpeg', 'gif', 'webp', 'avif', 'bmp', 'svg'].map((extension) => [extension, 'image'] as const),
  ...['mp4', 'webm', 'mov', 'm4v'].map((extension) => [extension, 'video'] as const),
  ...['mp3', 'wav', 'm4a', 'ogg', 'flac', 'aac', 'opus'].map((extension) => [extension, 'audio'] as const),
])

/** The kind of a medium that a computer holds, told from its address alone. */
export function managedToolMediaKind(url: string): PayloadMediaKind | null {
  const scheme = Object.keys(SCHEME_KINDS).find((prefix) => url.startsWith(prefix))
  if (scheme) return SCHEME_KINDS[scheme] as PayloadMediaKind
  const blob = /^zephyn-media:\/\/blobs\/[0-9a-f]{64}\.([a-z0-9]+)$/.exec(url)
  return EXTENSION_KINDS.get(blob?.[1] ?? '') ?? null
}

const isManagedUrl = (kind: PayloadMediaKind, url: string) =>
  url.startsWith(`zqt-${kind}://`) || url.startsWith('zephyn-media://')

function readButton(value: unknown): MediaActionButton | null {
  const button = asRecord(value)
  const customId = readName(button?.customId)
  const label = readName(button?.label)
  const emoji = readName(button?.emoji)
  return customId ? { customId, ...(label && { label }), ...(emoji && { emoji }) } : null
}

export function parsePayloadToolMediaActions(value: unknown): MediaActions | null {
  const record = asRecord(value)
  const jobId = readName(record?.jobId)
  if (record?.provider !== 'mivo' || !jobId) return null
  const buttons = readFitting(record.buttons, readButton)
  return buttons.length > 0 ? { provider: 'mivo', jobId, buttons } : null
}

/** The media that a tool names in its result, each address once. */
export function extractPayloadToolResultMedia(text: string): PayloadMedia[] {
  const record = text.includes('zqt_') ? parseToolResultPayload(text) : null
  if (!record || record._zqt_render_image === false) return []
  const actions = parsePayloadToolMediaActions(record._zqt_actions)
  const found: PayloadMedia[] = []
  const add = (kind: PayloadMediaKind, urls: unknown, more: Partial<PayloadMedia> = {}) => {
    for (const url of Array.isArray(urls) ? urls : [urls])
      if (typeof url === 'string' && isManagedUrl(kind, url)) found.push({ kind, url, previewable: false, ...more })
  }
  for (const kind of ['image', 'video'] as const) {
    if (typeof record[`zqt_${kind}_url`] === 'string') add(kind, record[`zqt_${kind}_url`], actions ? { actions } : {})
    if (Array.isArray(record[`zqt_${kind}_urls`])) add(kind, record[`zqt_${kind}_urls`], actions ? { actions } : {})
  }
  for (const track of readFitting(record.zqt_audio_tracks ?? record._zqt_audio_tracks, asRecord)) {
    const title = readName(track.title)
    add('audio', readName(track.zqt_audio_url) ?? track.audioUrl, title ? { title } : {})
  }
  if (!found.some(({ kind }) => kind === 'audio') && Array.isArray(record.zqt_audio_urls))
    add('audio', record.zqt_audio_urls)
  for (const url of readFitting(record.zqt_media_produced, readName)) {
    const kind = managedToolMediaKind(url)
    if (kind) add(kind, url)
  }
  const seen = new Set<string>()
  return found.filter(({ url }) => !seen.has(url) && seen.add(url))
}

const MAX_CARD_ID_LENGTH = 128
const cardRecord = (text: string) => (text.includes('_card_id') ? parseToolResultPayload(text) : null)

/** The plugin result cards that belong to a result. */
export function extractPayloadToolCardIds(text: string): string[] {
  const record = cardRecord(text)
  const ids = [record?.zqt_card_id, record?.zqt_anchor_card_id]
  return [...new Set(ids.flatMap((id) => readName(id, MAX_CARD_ID_LENGTH) ?? []))]
}

/** The one of them that asks for its place at the end of the turn. */
export function extractPayloadTurnEndCardIds(text: string): string[] {
  const record = cardRecord(text)
  const id = record?.zqt_card_turn_end === true ? readName(record.zqt_card_id, MAX_CARD_ID_LENGTH) : null
  return id ? [id] : []
}

/** The id of a generated picture that did not arrive. */
export function readFailedImageDelivery(text: string): string | null {
  const record = text.includes('native_image_delivery') ? parseToolResultPayload(text) : null
  const delivery = record?.kind === 'generation' ? asRecord(record.native_image_delivery) : null
  const id = delivery?.state === 'failed' ? readName(delivery.id) : null
  return id && /^[0-9a-f]{64}$/.test(id) ? id : null
}
