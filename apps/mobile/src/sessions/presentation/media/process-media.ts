/*
 * Packs the media that a tool shows into its text result and reads them back out. Writing keeps
 * the encoded result within a fixed number of bytes by leaving out media first and shortening the
 * text second. Reading either lists the media with an accepted address or restores the output
 * without the two media fields. A separate collector finds media in the content blocks of a tool's
 * own answer, in the same item shape that the writer takes.
 */
import { jsonText } from 'tamber-shared/conversation/message-text'
import { cutUnits } from 'tamber-shared/cut-text'
import { asRecord, parseJson, readFitting, readText, type UnknownRecord } from '@/lib/read-record'

/** A picture or video that a tool shows while it works: by address, or as data. */
export type ProcessMediaItem =
  { kind: 'image' | 'video'; url: string } | { kind: 'image' | 'video'; data: string; mimeType: string }

const MEDIA_FIELD = 'zephyn_process_media'
const OMITTED_FIELD = 'zephyn_process_media_omitted'

const MAX_RESULT_BYTES = 8_192
const PROCESS_MEDIA_BLOB = /^zephyn-media:\/\/blobs\/[0-9a-f]{64}\.(?:png|jpg|jpeg|gif|webp|mp4|webm|mov)$/

const encoder = new TextEncoder()

/**
 * The limit counts UTF-8 bytes, not string length: `é` has length 1 but takes 2 bytes.
 */
const byteLength = (text: string) => encoder.encode(text).length

const withoutMediaFields = ({ [MEDIA_FIELD]: _media, [OMITTED_FIELD]: _omitted, ...rest }: UnknownRecord) => rest

export function isProcessMediaUrl(url: unknown): url is string {
  return typeof url === 'string' && (PROCESS_MEDIA_BLOB.test(url) || /^(?:zqt-(?:image|video)|https?):\/\//.test(url))
}

/** A tool's output with its media, within the size of a result: media that do not fit go first, then the text is cut. */
export function withToolProcessMedia(text: string, media: readonly ProcessMediaItem[]): string {
  const record = asRecord(parseJson(text)) ?? { text }
  const kept: ProcessMediaItem[] = []
  // Reserves room for the wrapper with empty text and the largest possible omitted count, so the
  // chosen media still fit once the real count is written.
  let budget = MAX_RESULT_BYTES - byteLength(jsonText({ text: '', [MEDIA_FIELD]: [], [OMITTED_FIELD]: media.length }))
  for (const item of media) {
    const cost = byteLength(jsonText(item)) + (kept.length > 0 ? 1 : 0)
    // Skips the item rather than stopping, since a smaller one after it may still fit.
    if (cost > budget) continue
    budget -= cost
    kept.push(item)
  }
  const omitted = media.length - kept.length
  const encode = (fields: UnknownRecord) =>
    jsonText({ ...withoutMediaFields(fields), [MEDIA_FIELD]: kept, ...(omitted > 0 && { [OMITTED_FIELD]: omitted }) })
  const fits = (encoded: string) => byteLength(encoded) <= MAX_RESULT_BYTES

  const whole = encode(record)
  if (fits(whole)) return whole
  const source = readText(record.text) ?? text
  const cutTo = (length: number) => {
    const prefix = cutUnits(source, length)
    // Without a text field of its own, a record is replaced by its raw JSON as text, since cutting
    // cannot keep its structure.
    return encode(typeof record.text === 'string' ? { ...record, text: prefix } : { text: prefix })
  }
  // If the record's other fields alone are too big, they are dropped and the media stay.
  if (!fits(cutTo(0))) return encode({ text: '' })
  let low = 0
  // A UTF-16 unit takes at least one byte, so no longer prefix could fit.
  let high = Math.min(source.length, MAX_RESULT_BYTES)
  while (low < high) {
    // Rounding up matters: with `low` 0 and `high` 1, rounding down would test 0 again and never
    // end. `low` is always a length known to fit.
    const middle = Math.ceil((low + high) / 2)
    if (fits(cutTo(middle))) low = middle
    else high = middle - 1
  }
  return cutTo(low)
}

/**
 * The plain search spares most outputs a JSON parse; a match inside ordinary text is sorted out by
 * the callers.
 */
const processRecord = (text: string) => (text.includes(MEDIA_FIELD) ? asRecord(parseJson(text)) : null)

export function readToolProcessMedia(text: string): { kind: 'image' | 'video'; url: string }[] {
  return readFitting(processRecord(text)?.[MEDIA_FIELD], (value) => {
    const item = asRecord(value)
    const isKnown = item?.kind === 'image' || item?.kind === 'video'
    return isKnown && isProcessMediaUrl(item.url) ? { kind: item.kind as 'image' | 'video', url: item.url } : null
  })
}

/** The output as the tool wrote it. */
export function readToolProcessText(text: string): string {
  const record = processRecord(text)
  if (!record || !Array.isArray(record[MEDIA_FIELD])) return text
  const rest = withoutMediaFields(record)
  // A record left with just its text was wrapped on writing, so the bare text comes back; other
  // records are encoded again.
  return Object.keys(rest).length === 1 && typeof rest.text === 'string' ? rest.text : jsonText(rest, 2)
}

/** The media among the content blocks of a tool's own answer. */
export function collectNativeToolMedia(blocks: unknown): ProcessMediaItem[] {
  return readFitting(blocks, (value) => {
    const block = asRecord(value)
    if (!block) return null
    const source = asRecord(block.source)
    const resource = asRecord(block.resource)
    const mimeType = source?.media_type ?? block.mimeType ?? resource?.mimeType
    const isOf = (kind: string) => typeof mimeType === 'string' && mimeType.startsWith(`${kind}/`)
    const isImage = block.type === 'image' || block.type === 'inputImage' || isOf('image')
    // Video is tested first, so a block typed `image` with a `video/` type counts as video.
    const kind = block.type === 'video' || isOf('video') ? 'video' : isImage ? 'image' : null
    if (!kind) return null
    const data = source?.data ?? block.data ?? resource?.blob
    // Data need a type to be usable; without one the block falls back to its address.
    if (typeof data === 'string' && typeof mimeType === 'string') return { kind, data, mimeType }
    const url = source?.url ?? block.imageUrl ?? resource?.uri ?? block.uri
    return typeof url === 'string' ? { kind, url } : null
  })
}

export function nativeToolMediaFields(blocks: unknown): { processMedia?: ProcessMediaItem[] } {
  const processMedia = collectNativeToolMedia(blocks)
  return processMedia.length > 0 ? { processMedia } : {}
}
