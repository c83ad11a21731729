/*
 * Turns frames into bytes and back. The writers append to a packet that the caller has sized, and
 * `readFrames` takes frames off the decrypted text until nothing is left. A frame begins with a
 * type byte, which alone tells how to read what follows, so writer and reader must agree on order
 * and width of the fields. Whether the values make sense is for the connection to check.
 */
import { type ByteReader, type ByteWriter, ByteReader as Reader } from './bytes.ts'
import type { NumberRange } from './packet-numbers.ts'
import type { Segment } from './send-stream.ts'

/** What a packet is made of. */
export type PacketFrame =
  | { kind: 'ack'; delayMs: number; ranges: NumberRange[] }
  | { kind: 'data'; stream: number; offset: number; data: Uint8Array; isLast: boolean }
  | { kind: 'stream-limit'; stream: number; limit: number }
  | { kind: 'total-limit'; limit: number }
  | { kind: 'ping' | 'close' }
  | { kind: 'challenge' | 'response'; token: Uint8Array }

const ACK = 1
const DATA = 2
const LAST_DATA = 3
const STREAM_LIMIT = 4
const TOTAL_LIMIT = 5
const PING = 6
const CHALLENGE = 7
const RESPONSE = 8
const CLOSE = 9

const MAX_ACK_RANGES = 32
/**
 * Two 48-bit numbers, the first and the last packet of the range, both included.
 */
const RANGE_BYTES = 12
const ACK_HEAD_BYTES = 4
/**
 * Type 1, stream 4, offset 6 and length 2 bytes.
 */
export const DATA_HEAD_BYTES = 13
/**
 * Type 1, stream 4 and limit 6 bytes; a total limit, without a stream, takes 7.
 */
export const LIMIT_BYTES = 11
export const TOKEN_BYTES = 8

export function writeAck(packet: ByteWriter, ranges: NumberRange[], delayMs: number): void {
  // Ranges that do not fit are left out, from the end of the list: 100 bytes of room hold (100 -
  // 4) / 12 = 8. The packet needs room for the head at least.
  const count = Math.min(ranges.length, MAX_ACK_RANGES, Math.floor((packet.room - ACK_HEAD_BYTES) / RANGE_BYTES))
  packet
    .u8(ACK)
    .u8(count)
    .u16(Math.min(0xffff, Math.round(delayMs)))
  // Has to write exactly `count` ranges, since the reader relies on that number.
  for (const { first, last } of ranges.slice(0, count)) packet.u48(first).u48(last)
}
/**
 * The length field has 16 bits, and the data must fit into the room left after the head.
 */
export const writeData = (packet: ByteWriter, { stream, offset, data, isLast }: Segment) =>
  packet
    .u8(isLast ? LAST_DATA : DATA)
    .u32(stream.id)
    .u48(offset)
    .u16(data.length)
    .bytes(data)
export const writeStreamLimit = (packet: ByteWriter, stream: number, limit: number) =>
  packet.u8(STREAM_LIMIT).u32(stream).u48(limit)
export const writeTotalLimit = (packet: ByteWriter, limit: number) => packet.u8(TOTAL_LIMIT).u48(limit)
export const writePing = (packet: ByteWriter) => packet.u8(PING)
export const writeClose = (packet: ByteWriter) => packet.u8(CLOSE)
/**
 * No length is written: the token must have TOKEN_BYTES, which the reader takes for granted.
 */
export const writeToken = (packet: ByteWriter, kind: 'challenge' | 'response', token: Uint8Array) =>
  packet.u8(kind === 'challenge' ? CHALLENGE : RESPONSE).bytes(token)

/** Throws for what no device of this network writes. */
export function readFrames(text: Uint8Array): PacketFrame[] {
  const packet = new Reader(text)
  const frames: PacketFrame[] = []
  // Empty text gives no frames. One bad frame throws, and those read before it are lost with it.
  while (packet.left > 0) frames.push(readFrame(packet))
  return frames
}

function readFrame(packet: ByteReader): PacketFrame {
  const type = packet.u8()
  switch (type) {
    case ACK: {
      const count = packet.u8()
      const delayMs = packet.u16()
      // A count larger than the bytes that follow makes `readRange` throw.
      return { kind: 'ack', delayMs, ranges: Array.from({ length: count }, () => readRange(packet)) }
    }
    case DATA:
    case LAST_DATA: {
      const [stream, offset] = [packet.u32(), packet.u48()]
      // The length is read first, then that many bytes, as a view into the packet.
      return { kind: 'data', stream, offset, data: packet.bytes(packet.u16()), isLast: type === LAST_DATA }
    }
    case STREAM_LIMIT:
      return { kind: 'stream-limit', stream: packet.u32(), limit: packet.u48() }
    case TOTAL_LIMIT:
      return { kind: 'total-limit', limit: packet.u48() }
    case PING:
      return { kind: 'ping' }
    case CHALLENGE:
      return { kind: 'challenge', token: packet.bytes(TOKEN_BYTES) }
    case RESPONSE:
      return { kind: 'response', token: packet.bytes(TOKEN_BYTES) }
    case CLOSE:
      return { kind: 'close' }
    default:
      // Without a known type the frame's length is unknown too, so it cannot be skipped.
      throw new RangeError('unknown frame')
  }
}
/**
 * Properties are evaluated in the order written, so `first` has to stand before `last`.
 */
const readRange = (packet: ByteReader): NumberRange => ({ first: packet.u48(), last: packet.u48() })
