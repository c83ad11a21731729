/*
 * Packs and unpacks the binary frames of the Volcengine service. A frame is a four-byte header, an
 * optional signed sequence number, a payload length and the payload, with numbers in big-endian
 * order. Both request helpers go through one encoder, which derives the layout from the flags. The
 * decoder walks the same layout with a moving offset and returns what it has read so far when the
 * rest does not fit.
 */
import { gunzipSync, gzipSync, strFromU8, strToU8 } from 'fflate'
import { parseJson } from '@/lib/read-record'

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

export function encodeVolcengineRequest(request: VolcengineRequest): Uint8Array<ArrayBuffer> {
  const { messageType, flags, sequence = 0, serialization, compression } = request
  const payload = compression === 1 ? gzipSync(request.payload) : request.payload
  // The sequence number takes bytes 4 to 7 when there is one, which moves the length field from 4
  // to 8.
  const sizeAt = flags === 0 ? 4 : 8
  const frame = new Uint8Array(sizeAt + 4 + payload.length)
  const view = new DataView(frame.buffer)
  // Two four-bit values share a byte: type 2 with flags 3 becomes 2 * 16 + 3 = 0x23.
  frame.set([HEADER, messageType * 16 + flags, serialization * 16 + compression, 0])
  if (flags !== 0) view.setInt32(4, sequence)
  // The length is that of the payload after compression, as the decoder cuts the bytes out before
  // unpacking them.
  view.setUint32(sizeAt, payload.length)
  frame.set(payload, sizeAt + 4)
  return frame
}
export const encodeVolcengineFullClientRequest = (body: object): Uint8Array<ArrayBuffer> =>
  encodeVolcengineRequest({
    ...{ messageType: FULL_CLIENT_REQUEST, flags: 0, serialization: 1, compression: 1 },
    payload: strToU8(JSON.stringify(body)),
  })
/**
 * The sign of the sequence number decides whether this is the last frame. An empty payload goes
 * uncompressed, because gzip would turn nothing into a header and trailer.
 */
export const encodeVolcengineAudioOnlyRequest = (payload: Uint8Array, sequence: number): Uint8Array<ArrayBuffer> =>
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
  // The bytes may be a window into a larger buffer; without the offset, the numbers would be read
  // from the start of that buffer.
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  const [first, kind, form] = bytes as unknown as [number, number, number]
  const messageType = kind >> 4
  const flags = kind & 15
  const compression = form & 15
  // The low half of the first byte counts the header in words of four bytes, so 0x11 gives 4.
  let at = (first & 15) * 4
  const start = { messageType, flags }
  // Reads at the current offset, so callers must first move it past the code or the sequence
  // number. A length of zero or beyond the remaining bytes gives null.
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
  // Text that starts like an object or array is parsed even when the header does not declare JSON.
  const isJson = form >> 4 === 1 || /^\s*[{[]/.test(payloadText)
  const payload = isJson ? parseJson(payloadText) : undefined
  return { ...numbered, payloadText, ...(payload !== undefined && { payload }) }
}
