import { MAX_DATAGRAM_FRAME_BYTES } from '../skein.ts'
import { isIdentifier } from './certificates.ts'
import { SkeinError } from './skein-error.ts'

const VERSION = 1
const MAX_DATAGRAM_BYTES = 65_507
const MAX_ID_LENGTH = 255

/** What a frame to this device takes before its first datagram. */
export const frameHeadBytes = (deviceId: string): number => 2 + deviceId.length
/** What each datagram takes beside its own bytes. */
export const DATAGRAM_HEAD_BYTES = 2

/** Datagrams for or from one device, as the service passes them on. */
export function encodeDatagrams(deviceId: string, datagrams: readonly Uint8Array[]): Uint8Array<ArrayBuffer> {
  const isDatagram = ({ length }: Uint8Array) => length >= 1 && length <= MAX_DATAGRAM_BYTES
  const total = datagrams.reduce((sum, { length }) => sum + DATAGRAM_HEAD_BYTES + length, frameHeadBytes(deviceId))
  if (!isIdentifier(deviceId) || deviceId.length > MAX_ID_LENGTH || datagrams.length === 0)
    throw new SkeinError('INVALID_DATAGRAM_FRAME')
  if (!datagrams.every(isDatagram) || total > MAX_DATAGRAM_FRAME_BYTES) throw new SkeinError('INVALID_DATAGRAM_FRAME')

  const frame = new Uint8Array(total)
  frame[0] = VERSION
  frame[1] = deviceId.length
  for (let at = 0; at < deviceId.length; at++) frame[2 + at] = deviceId.charCodeAt(at)
  let at = frameHeadBytes(deviceId)
  for (const datagram of datagrams) {
    frame[at] = datagram.length >> 8
    frame[at + 1] = datagram.length
    frame.set(datagram, at + DATAGRAM_HEAD_BYTES)
    at += DATAGRAM_HEAD_BYTES + datagram.length
  }
  return frame
}

/** The datagrams are views into the frame. Null unless the frame is used up exactly. */
export function decodeDatagrams(frame: Uint8Array): { deviceId: string; datagrams: Uint8Array[] } | null {
  const [version, idLength = 0] = frame
  let at = 2 + idLength
  if (frame.length > MAX_DATAGRAM_FRAME_BYTES || version !== VERSION || idLength === 0 || at >= frame.length)
    return null
  const deviceId = String.fromCharCode(...frame.subarray(2, at))
  if (!isIdentifier(deviceId)) return null
  const datagrams: Uint8Array[] = []
  while (at < frame.length) {
    const length = ((frame[at] as number) << 8) | (frame[at + 1] ?? 0)
    const end = at + DATAGRAM_HEAD_BYTES + length
    if (length < 1 || length > MAX_DATAGRAM_BYTES || end > frame.length) return null
    datagrams.push(frame.subarray(at + DATAGRAM_HEAD_BYTES, end))
    at = end
  }
  return { deviceId, datagrams }
}
