import type { DeviceLinkEnvelope } from './envelope.ts'
import { isRecord } from './is-record.ts'
import { PROTOCOL_VERSION } from './protocol.ts'
import {
  TRANSPORT_FRAME_VERSION,
  TRANSPORT_MAX_PAYLOAD_BYTES,
  TRANSPORT_MAX_RTO_MS,
  TRANSPORT_MAX_SEGMENTS,
  TRANSPORT_SEGMENT_BYTES,
} from './reliable-transport.ts'

export const TRANSPORT_META_KEY = '__rorazaZeviceLinkTransport'
export const DEVICE_LINK_TRANSPORT_ACK_CHANNEL = '__zephyn/device-link/transport-ack'

export interface TransportSegment {
  index: number
  total: number
  totalBytes: number
}
export interface TransportFrameMeta {
  version: typeof TRANSPORT_FRAME_VERSION
  streamId: string
  seq: number
  /** Every number below it is finished for the sender; absent means 1. */
  baseSeq?: number
  segment?: TransportSegment
}
export interface TransportFrame {
  meta: TransportFrameMeta
  data: string
}
export interface TransportAck {
  streamId: string
  ackSeq: number
  /** The link-open that this acknowledgement confirms. */
  linkRequestId?: string
}
export interface TransportRttEstimate {
  srttMs: number | null
  rttVarMs: number
  deliveryBytesPerMs?: number
}

const encoder = new TextEncoder()
const SCRATCH_BYTES = 262_144
const scratch = new Uint8Array(SCRATCH_BYTES)
const isSafeFrom = (value: unknown, least: number): value is number =>
  Number.isSafeInteger(value) && (value as number) >= least

/** Node counts without writing. */
const countNatively = (globalThis as { Buffer?: { byteLength(text: string): number } }).Buffer?.byteLength

/** UTF-8 bytes of the text; an unpaired surrogate counts three, as encoders write it. */
export function byteLength(text: string): number {
  if (countNatively) return countNatively(text)
  // The native encoder wins on long texts, above all where it need not allocate; for short ones the loop is cheaper.
  if (text.length * 3 > SCRATCH_BYTES || (text.length > 128 && !encoder.encodeInto)) return encoder.encode(text).length
  if (text.length > 128) return encoder.encodeInto(text, scratch).written
  let bytes = text.length
  for (let at = 0; at < text.length; at++) {
    const unit = text.charCodeAt(at)
    if (unit < 0x80) continue
    if (unit < 0x800) bytes += 1
    else if (isPairAt(text, at, unit)) {
      bytes += 2
      at++
    } else bytes += 2
  }
  return bytes
}

function isPairAt(text: string, at: number, unit: number): boolean {
  if (unit < 0xd800 || unit > 0xdbff) return false
  const next = text.charCodeAt(at + 1)
  return next >= 0xdc00 && next <= 0xdfff
}

/** Pieces of at most `maxBytes` UTF-8 bytes that never split a character. */
export function splitUtf8(text: string, maxBytes: number): string[] {
  if (!(maxBytes > 0)) throw new Error('maxBytes must be positive')
  return splitKnown(text, maxBytes, byteLength(text))
}

function splitKnown(text: string, maxBytes: number, totalBytes: number): string[] {
  if (totalBytes <= maxBytes) return [text]
  const pieces: string[] = []
  if (totalBytes === text.length) {
    for (let at = 0; at < text.length; at += maxBytes) pieces.push(text.slice(at, at + maxBytes))
    return pieces
  }
  let start = 0
  let held = 0
  for (let at = 0; at < text.length; ) {
    const unit = text.charCodeAt(at)
    const pair = isPairAt(text, at, unit)
    const size = unit < 0x80 ? 1 : unit < 0x800 ? 2 : pair ? 4 : 3
    if (size > maxBytes) throw new Error('transport chunk size is smaller than one code point')
    if (held > 0 && held + size > maxBytes) {
      pieces.push(text.slice(start, at))
      start = at
      held = 0
    }
    held += size
    at += pair ? 2 : 1
  }
  pieces.push(text.slice(start))
  return pieces
}

export interface MeasuredFrame {
  frame: DeviceLinkEnvelope
  /** UTF-8 bytes of its data beyond one per character: what its text is longer on the wire than in memory. */
  extraBytes: number
}

/** The frames of one message, in segment order. Built afresh for every write, so that each carries the current base. */
export function encodeReliableFrames(
  envelope: DeviceLinkEnvelope,
  streamId: string,
  seq: number,
  baseSeq = 1,
): DeviceLinkEnvelope[] {
  return encodeMeasuredFrames(envelope, streamId, seq, baseSeq).map(({ frame }) => frame)
}

/** The same with what was measured on the way, for a sender that would else count every text twice. */
export function encodeMeasuredFrames(
  envelope: DeviceLinkEnvelope,
  streamId: string,
  seq: number,
  baseSeq: number,
): MeasuredFrame[] {
  if (typeof streamId !== 'string' || !streamId || !isSafeFrom(seq, 1) || !isSafeFrom(baseSeq, 1) || baseSeq > seq)
    throw new Error('invalid transport stream metadata')
  const text = JSON.stringify(envelope.payload) as string | undefined
  if (text === undefined) throw new Error('transport payload is not JSON serializable')
  const totalBytes = byteLength(text)
  if (totalBytes > TRANSPORT_MAX_PAYLOAD_BYTES)
    throw new Error(`transport payload exceeds ${TRANSPORT_MAX_PAYLOAD_BYTES} bytes`)
  const pieces = splitKnown(text, TRANSPORT_SEGMENT_BYTES, totalBytes)
  const total = pieces.length
  if (total > TRANSPORT_MAX_SEGMENTS) throw new Error(`transport payload exceeds ${TRANSPORT_MAX_SEGMENTS} segments`)
  return pieces.map((data, index) => {
    const meta: TransportFrameMeta = { version: TRANSPORT_FRAME_VERSION, streamId, seq }
    if (baseSeq > 1) meta.baseSeq = baseSeq
    if (total > 1) meta.segment = { index, total, totalBytes }
    const isPlain = totalBytes === text.length
    return {
      frame: { ...envelope, payload: { [TRANSPORT_META_KEY]: meta, data } },
      extraBytes: isPlain ? 0 : (total > 1 ? byteLength(data) : totalBytes) - data.length,
    }
  })
}

/** The frame inside a payload, or null when the payload is not one of this transport. */
export function parseTransportPayload(payload: unknown): TransportFrame | null {
  if (!isRecord(payload)) return null
  const meta = payload[TRANSPORT_META_KEY]
  const { data } = payload
  if (!isRecord(meta) || meta.version !== TRANSPORT_FRAME_VERSION || typeof data !== 'string') return null
  const { streamId, seq, baseSeq = 1, segment } = meta
  if (typeof streamId !== 'string' || streamId.length < 1 || streamId.length > 128) return null
  if (!isSafeFrom(seq, 1) || !isSafeFrom(baseSeq, 1) || baseSeq > seq) return null
  const parsed: TransportFrameMeta = { version: TRANSPORT_FRAME_VERSION, streamId, seq }
  if (baseSeq > 1) parsed.baseSeq = baseSeq
  if (segment !== undefined) {
    const known = parseSegment(segment)
    if (!known) return null
    parsed.segment = known
  }
  return { meta: parsed, data }
}

function parseSegment(segment: unknown): TransportSegment | null {
  if (!isRecord(segment)) return null
  const { index, total, totalBytes } = segment
  if (!isSafeFrom(total, 2) || total > TRANSPORT_MAX_SEGMENTS) return null
  if (!isSafeFrom(index, 0) || index >= total) return null
  if (!isSafeFrom(totalBytes, TRANSPORT_SEGMENT_BYTES + 1)) return null
  if (totalBytes > TRANSPORT_MAX_PAYLOAD_BYTES || totalBytes > total * TRANSPORT_SEGMENT_BYTES) return null
  return { index, total, totalBytes }
}

export function decodeTransportJson(text: string, expectedBytes?: number): unknown {
  if (expectedBytes !== undefined && byteLength(text) !== expectedBytes)
    throw new Error('transport payload byte length mismatch')
  return JSON.parse(text)
}

export function makeTransportAck(
  peer: string,
  streamId: string,
  ackSeq: number,
  linkRequestId?: string,
): DeviceLinkEnvelope {
  const payload: TransportAck = { streamId, ackSeq }
  if (linkRequestId !== undefined) payload.linkRequestId = linkRequestId
  return {
    v: PROTOCOL_VERSION,
    kind: 'push',
    dst: peer,
    payload: { channel: DEVICE_LINK_TRANSPORT_ACK_CHANNEL, payload },
  }
}

export function parseTransportAck(envelope: DeviceLinkEnvelope): TransportAck | null {
  if (envelope.kind !== 'push' || !isRecord(envelope.payload)) return null
  if (envelope.payload.channel !== DEVICE_LINK_TRANSPORT_ACK_CHANNEL) return null
  const ack = envelope.payload.payload
  if (!isRecord(ack) || typeof ack.streamId !== 'string' || !isSafeFrom(ack.ackSeq, 0)) return null
  const { streamId, ackSeq, linkRequestId } = ack
  if (linkRequestId === undefined) return { streamId, ackSeq }
  if (typeof linkRequestId !== 'string' || linkRequestId.length < 1 || linkRequestId.length > 256) return null
  return { streamId, ackSeq, linkRequestId }
}

const LARGE_BYTES = 524_288
const DELIVERY_MIN_BYTES = 65_536
const MAX_SIZE_DELAY_MS = 120_000

export function retransmitBaseMs(rtt: TransportRttEstimate, intervalMs: number): number {
  if (rtt.srttMs === null) return intervalMs
  return Math.max(intervalMs, Math.min(TRANSPORT_MAX_RTO_MS, rtt.srttMs + 4 * rtt.rttVarMs))
}

/** How long a written message waits for its acknowledgement before it is written again. */
export function reliableRetryDelayMs(
  rtt: TransportRttEstimate,
  intervalMs: number,
  units: number,
  attempts: number,
  bytes = 0,
): number {
  const backoff = Math.min(4, 2 ** Math.max(0, attempts - 1))
  const rate = rtt.deliveryBytesPerMs
  const delivery = bytes >= DELIVERY_MIN_BYTES && rate ? (bytes / rate) * 1.5 : 0
  const size = Math.min(MAX_SIZE_DELAY_MS, Math.max(intervalMs * units, delivery) * (bytes > LARGE_BYTES ? backoff : 1))
  return Math.max(size, retransmitBaseMs(rtt, intervalMs) * backoff)
}

/** Smoothed mean and mean deviation, as RFC 6298 keeps them. */
export function updateRetransmitEstimate(rtt: TransportRttEstimate, sampleMs: number): void {
  if (!Number.isFinite(sampleMs) || sampleMs < 0) return
  if (rtt.srttMs === null) {
    rtt.srttMs = sampleMs
    rtt.rttVarMs = sampleMs / 2
    return
  }
  rtt.rttVarMs = 0.75 * rtt.rttVarMs + 0.25 * Math.abs(rtt.srttMs - sampleMs)
  rtt.srttMs = 0.875 * rtt.srttMs + 0.125 * sampleMs
}

/**
 * Learns only from as much as the rate is asked for. What small messages take is the way there and back: taken for a rate,
 * it would keep a large message that lost a piece waiting for minutes.
 */
export function updateDeliveryEstimate(rtt: TransportRttEstimate, bytes: number, elapsedMs: number): void {
  if (!(bytes >= DELIVERY_MIN_BYTES) || !(elapsedMs > 0)) return
  const rate = bytes / elapsedMs
  rtt.deliveryBytesPerMs = rtt.deliveryBytesPerMs === undefined ? rate : 0.75 * rtt.deliveryBytesPerMs + 0.25 * rate
}
