import { gunzipSync, gzipSync, strFromU8, strToU8 } from 'fflate'
import { asRecord, parseJson } from '@/lib/read-record'

const HEADER = 0x11
const FULL_CLIENT_REQUEST = 1
const AUDIO_ONLY_REQUEST = 2
export const SERVER_ERROR = 15

export interface VolcengineRequest {
  messageType: number
  /** 0: without a sequence number; 1: with one; 3: the last, with a negative one. */
  flags: number
  sequence?: number
  /** 1: JSON. */
  serialization: number
  /** 1: gzip. */
  compression: number
  payload: Uint8Array
}
export interface VolcengineMessage {
  messageType: number
  flags: number
  sequence?: number
  payload?: unknown
  payloadText?: string
}

export function encodeVolcengineRequest(request: VolcengineRequest): Uint8Array {
  const { messageType, flags, sequence = 0, serialization, compression } = request
  const payload = compression === 1 ? gzipSync(request.payload) : request.payload
  const sizeAt = flags === 0 ? 4 : 8
  const frame = new Uint8Array(sizeAt + 4 + payload.length)
  const view = new DataView(frame.buffer)
  frame.set([HEADER, messageType * 16 + flags, serialization * 16 + compression, 0])
  if (flags !== 0) view.setInt32(4, sequence)
  view.setUint32(sizeAt, payload.length)
  frame.set(payload, sizeAt + 4)
  return frame
}
export const encodeVolcengineFullClientRequest = (body: object): Uint8Array =>
  encodeVolcengineRequest({
    ...{ messageType: FULL_CLIENT_REQUEST, flags: 0, serialization: 1, compression: 1 },
    payload: strToU8(JSON.stringify(body)),
  })
export const encodeVolcengineAudioOnlyRequest = (payload: Uint8Array, sequence: number): Uint8Array =>
  encodeVolcengineRequest({
    ...{ messageType: AUDIO_ONLY_REQUEST, flags: sequence < 0 ? 3 : 1, sequence, serialization: 0 },
    ...{ compression: payload.length > 0 ? 1 : 0, payload },
  })

/** Null for what can't be unpacked. */
function textOf(payload: Uint8Array, compression: number): string | null {
  try {
    return strFromU8(compression === 1 ? gunzipSync(payload) : payload)
  } catch {
    return null
  }
}

/** What is too short or damaged gives as much as it holds. */
export function decodeVolcengineMessage(bytes: Uint8Array): VolcengineMessage {
  if (bytes.length < 4) return { messageType: 0, flags: 0 }
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  const [first, kind, form] = bytes as unknown as [number, number, number]
  const messageType = kind >> 4
  const flags = kind & 15
  const compression = form & 15
  let at = (first & 15) * 4
  const start = { messageType, flags }
  const readPayload = (): string | null => {
    if (bytes.length < at + 4) return null
    const size = view.getUint32(at)
    return size === 0 || size > bytes.length - at - 4
      ? null
      : textOf(bytes.subarray(at + 4, at + 4 + size), compression)
  }
  if (messageType === SERVER_ERROR) {
    if (bytes.length < at + 8) return start
    const code = view.getInt32(at)
    at += 4
    const message = readPayload()
    return message === null
      ? { ...start, payload: { code } }
      : { ...start, payload: { code, message }, payloadText: message }
  }
  const hasSequence = flags === 1 || flags === 3
  if (hasSequence && bytes.length < at + 4) return start
  const numbered = hasSequence ? { ...start, sequence: view.getInt32(at) } : start
  if (hasSequence) at += 4
  const payloadText = readPayload()
  if (payloadText === null) return numbered
  const isJson = form >> 4 === 1 || /^\s*[{[]/.test(payloadText)
  const payload = isJson ? parseJson(payloadText) : undefined
  return { ...numbered, payloadText, ...(payload !== undefined && { payload }) }
}

interface Utterance {
  text: string
  definite: boolean
  endMs: number
}

const withoutBlanks = (text: string) => text.replace(/\s+/g, '')

/** The stretches of the result that has exactly this text; null without one. */
function utterancesOf(payload: unknown, text: string): Utterance[] | null {
  const given = asRecord(payload)?.result
  const results = Array.isArray(given) ? given : [given]
  const result = results.map(asRecord).find((candidate) => candidate?.text === text)
  if (!Array.isArray(result?.utterances) || result.utterances.length === 0) return null
  return result.utterances.map((value) => {
    const utterance = asRecord(value)
    const endMs = utterance?.end_time
    const isText = typeof utterance?.text === 'string'
    return {
      text: isText ? (utterance?.text as string) : '',
      definite: utterance?.definite === true && isText,
      endMs: typeof endMs === 'number' && Number.isFinite(endMs) && endMs > 0 ? endMs : 0,
    }
  })
}

/** Whether the service will change nothing of this text any more, and until when it has heard it. */
export function getVolcengineTranscriptConfirmation(
  payload: unknown,
  text: string,
): { confirmed: boolean; endMs: number } {
  const utterances = text ? utterancesOf(payload, text) : null
  const confirmed =
    utterances?.every(({ definite }) => definite) === true &&
    withoutBlanks(utterances.map((utterance) => utterance.text).join('')) === withoutBlanks(text)
  return { confirmed, endMs: confirmed ? (utterances?.at(-1)?.endMs ?? 0) : 0 }
}

export function hasDefiniteUtterance(value: unknown): boolean {
  if (typeof value !== 'object' || value === null) return false
  return (value as { definite?: unknown }).definite === true || Object.values(value).some(hasDefiniteUtterance)
}

/** What of the text is settled, from its beginning. */
export function definiteVolcengineTranscriptPrefix(payload: unknown, text: string): string {
  if (!text || !hasDefiniteUtterance(payload)) return ''
  const utterances = utterancesOf(payload, text)
  if (!utterances) return text
  const open = utterances.findIndex(({ definite }) => !definite)
  const settled = utterances.slice(0, open < 0 ? undefined : open)
  const definite = withoutBlanks(settled.map((utterance) => utterance.text).join(''))
  let matched = 0
  for (let at = 0; at < text.length && matched < definite.length; at++) {
    if (/\s/.test(text[at] as string)) continue
    if (text[at] !== definite[matched]) return ''
    matched += 1
    if (matched === definite.length) return text.slice(0, at + 1)
  }
  return ''
}

const isWord = (character: string | undefined) => character !== undefined && /[A-Za-z0-9]/.test(character)

/** Joins what was written before a connection was lost with what came after: words that both have stand once. */
export function mergeRecoveredTranscript(earlierText: string, laterText: string): string {
  const earlier = earlierText.trim()
  const later = laterText.trim()
  if (!earlier || !later) return earlier || later
  for (let length = Math.min(earlier.length, later.length); length > 0; length--) {
    const overlap = later.slice(0, length)
    if (!earlier.endsWith(overlap)) continue
    const cutsWord = isWord(earlier[earlier.length - length - 1]) || isWord(later[length])
    if (!/[A-Za-z0-9]/.test(overlap) || !cutsWord) return earlier + later.slice(length)
  }
  return `${earlier}${isWord(earlier.at(-1)) && isWord(later[0]) ? ' ' : ''}${later}`
}
