/*
 * Exercises the frame codec, acknowledgements, retry timing and inbound envelope checks through
 * their exported functions. Most cases sit right at a limit, so a changed bound or comparison
 * shows up as a failure. Frames are usually encoded and parsed again, which tests both directions
 * together.
 */
import { describe, expect, it } from 'vitest'
import { type DeviceLinkEnvelope, isKnownInboundEnvelope, isValidInboundEnvelope } from './envelope.ts'
import {
  byteLength,
  encodeReliableFrames,
  makeTransportAck,
  parseTransportAck,
  parseTransportPayload,
  reliableRetryDelayMs,
  splitUtf8,
  type TransportRttEstimate,
  updateDeliveryEstimate,
} from './reliable-frames.ts'
import { makeTransportSkipPayload, TRANSPORT_SEGMENT_BYTES } from './reliable-transport.ts'

const push = (payload: unknown): DeviceLinkEnvelope => ({ v: 1, kind: 'push', dst: 'host', payload })
/**
 * Uses number 3 with base 2, because a base of 1 is left out of the metadata and would not appear
 * in the result.
 */
const framesOf = (payload: unknown) =>
  encodeReliableFrames(push(payload), 'stream', 3, 2).map((frame) => parseTransportPayload(frame.payload))
/**
 * Spelled out instead of imported, so that renaming the key in the codec fails here: peers depend
 * on the exact text.
 */
const META = '__rorazaZeviceLinkTransport'

describe('frames', () => {
  it('splits only what does not fit one frame', () => {
    // JSON.stringify adds two quotes, so this text fills one segment to the last byte.
    const full = 'x'.repeat(TRANSPORT_SEGMENT_BYTES - 2)
    expect(framesOf(full)).toEqual([
      { meta: { version: 1, streamId: 'stream', seq: 3, baseSeq: 2 }, data: `"${full}"` },
    ])
    // One more byte makes two segments, and each names the size of the whole message, not its own.
    expect(framesOf(`${full}x`).map((frame) => frame?.meta.segment)).toEqual([
      { index: 0, total: 2, totalBytes: TRANSPORT_SEGMENT_BYTES + 1 },
      { index: 1, total: 2, totalBytes: TRANSPORT_SEGMENT_BYTES + 1 },
    ])
  })

  // In the first case 3 + 4 bytes exceed 4, so the emoji starts a new piece. In the second, 2 + 2
  // exceed 3, so one byte stays unused. An empty text still gives one piece, since a message needs
  // at least one frame.
  it.each([
    ['abc😀', 4, ['abc', '😀']],
    ['éé', 3, ['é', 'é']],
    ['', 5, ['']],
  ])('cuts %j into pieces of at most %d bytes, never inside a character', (text, most, pieces) => {
    expect(splitUtf8(text, most)).toEqual(pieces)
  })

  it('counts bytes as encoders write them, short texts and long', () => {
    // The sample has 6 UTF-16 units and 13 bytes (1 + 2 + 3 + 4 + 3), the last three for the
    // unpaired surrogate. Repeated, it has 600 units, past the 128 up to which the loop counts
    // when there is no Buffer.
    for (const text of ['aé€😀\ud800', 'aé€😀\ud800'.repeat(100)])
      expect(byteLength(text)).toBe(new TextEncoder().encode(text).length)
  })

  // A valid base from which each case departs in one member only.
  const meta = { version: 1, streamId: 's', seq: 2 }
  it.each([
    ['another version', { ...meta, version: 2 }],
    ['a long stream id', { ...meta, streamId: 's'.repeat(129) }],
    ['a base beyond its number', { ...meta, baseSeq: 3 }],
    ['a single segment', { ...meta, segment: { index: 0, total: 1, totalBytes: 70_000 } }],
    ['segments without need', { ...meta, segment: { index: 0, total: 2, totalBytes: 100 } }],
  ])('does not take %s for a frame', (_name, bad) => {
    // Proves that the unchanged metadata is accepted, so the null below comes from the altered
    // member.
    expect(parseTransportPayload({ [META]: meta, data: '' })).not.toBeNull()
    expect(parseTransportPayload({ [META]: bad, data: '' })).toBeNull()
  })
})

it('reads only well-formed acknowledgements', () => {
  expect(parseTransportAck(makeTransportAck('host', 'stream', 0))).toEqual({ streamId: 'stream', ackSeq: 0 })
  // The maker does not check its arguments, which lets it build these bad acknowledgements. Zero
  // is a valid ackSeq, though frame numbers start at 1.
  for (const [ackSeq, id] of [[-1], [1.5], [0, ''], [0, 'x'.repeat(257)]] as [number, string?][])
    expect(parseTransportAck(makeTransportAck('host', 'stream', ackSeq, id))).toBeNull()
})

it('does not take the latency of small messages for a rate', () => {
  const rtt: TransportRttEstimate = { srttMs: 100, rttVarMs: 10 }
  // 300 bytes are below the 65,536 minimum and teach no rate, so the delay is 10 units × 1,000 ms.
  updateDeliveryEstimate(rtt, 300, 1_000)
  expect(reliableRetryDelayMs(rtt, 1_000, 10, 1, 160_000)).toBe(10_000)
  // This sample gives 10 bytes per ms, so 160,000 bytes take 16,000 ms, times 1.5.
  updateDeliveryEstimate(rtt, 100_000, 10_000)
  expect(reliableRetryDelayMs(rtt, 1_000, 10, 1, 160_000)).toBe(24_000)
})

describe('inbound envelopes', () => {
  const segment = { index: 0, total: 2, totalBytes: 70_000 }
  // `more` goes into the metadata, not the data. A segment's data is only a fragment, so it passes
  // without the channel and args that a whole invoke needs.
  const frame = (data: unknown, more = {}) => ({
    [META]: { version: 1, streamId: 's', seq: 1, ...more },
    data: JSON.stringify(data),
  })
  it.each<[boolean, string, unknown]>([
    [true, 'pong', null],
    [false, 'pong', {}],
    [true, 'push', { channel: 'x', payload: null }],
    [false, 'push', { channel: 'x' }],
    [true, 'invoke-result', { ok: true }],
    [false, 'invoke-result', { ok: false }],
    [false, 'hello-ack', { serverProtocolVersion: '1', deviceId: 'a', userId: 'b' }],
    [false, 'presence-set', { busy: 'yes' }],
    [true, 'invoke', frame({ channel: 'x', args: [] })],
    [true, 'invoke', frame(makeTransportSkipPayload())],
    [false, 'invoke', frame({ channel: 'x' })],
    [true, 'invoke', frame('a piece of something', { segment })],
  ])('valid %s: %s %j', (isValid, kind, payload) => {
    const envelope = { v: 1, kind, id: 'id', src: 'host', payload }
    expect(isKnownInboundEnvelope(envelope) && isValidInboundEnvelope(envelope)).toBe(isValid)
  })

  it('knows neither other versions nor other kinds', () => {
    // "toString" is inherited by plain objects, so a lookup of kinds that ignores ownership would
    // wrongly find it.
    for (const value of [[], null, { v: 2, kind: 'ping' }, { v: 1, kind: 'toString' }])
      expect(isKnownInboundEnvelope(value)).toBe(false)
  })
})
