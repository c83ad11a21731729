/*
 * Puts a length before an envelope's bytes for sending, and cuts the bytes that arrive back into
 * parsed envelopes. `Frames` alternates between waiting for a length and waiting for a body of
 * that length, and keeps its place between pushes. One instance therefore belongs to one channel,
 * whose pieces must be pushed in order. A bad length or body throws out of `push`.
 */
import type { DeviceLinkEnvelope } from '../../envelope.ts'
import { isRecord } from '../../is-record.ts'
import { MAX_FRAME_BYTES, PROTOCOL_VERSION } from '../../protocol.ts'
import { concatBytes, decodeUtf8 } from '../encodings.ts'
import { SkeinError } from '../skein-error.ts'

/** Before each envelope on a channel: its length in bytes, big-endian. */
export const FRAME_LENGTH_BYTES = 4

export function encodeFrame(body: Uint8Array): Uint8Array {
  const frame = new Uint8Array(FRAME_LENGTH_BYTES + body.length)
  new DataView(frame.buffer).setUint32(0, body.length)
  frame.set(body, FRAME_LENGTH_BYTES)
  return frame
}

/** Cuts what comes over a channel, in whatever pieces, back into envelopes. */
export class Frames {
  private chunks: Uint8Array[] = []
  private held = 0
  /** Length of the envelope that is being read; none while that length is still to come. */
  private expected: number | null = null

  push(bytes: Uint8Array, onFrame: (envelope: DeviceLinkEnvelope) => void): void {
    if (bytes.length === 0) return
    // Copied because the bytes may be kept beyond this call, when the caller may have reused its
    // buffer.
    this.chunks.push(bytes.slice())
    this.held += bytes.length
    // One piece can complete several envelopes or none. With a 10-byte body, 17 bytes give one
    // envelope and leave 3 held, too few for the next length.
    for (;;) {
      if (this.expected === null) {
        if (this.held < FRAME_LENGTH_BYTES) return
        const length = this.take(FRAME_LENGTH_BYTES)
        // `take` may return a view into a larger buffer, so the offset has to go along.
        this.expected = new DataView(length.buffer, length.byteOffset).getUint32(0)
        if (this.expected < 1 || this.expected > MAX_FRAME_BYTES) throw new SkeinError('INVALID_FRAME_LENGTH')
      }
      if (this.held < this.expected) return
      const body = this.take(this.expected)
      // Reset before parsing and before the callback, so the next length is due even if either of
      // them throws.
      this.expected = null
      onFrame(parseFrame(body))
    }
  }

  private take(count: number): Uint8Array {
    // Both callers first make sure that `held` covers a count of at least 1, so there is a first
    // chunk.
    let first = this.chunks[0] as Uint8Array
    if (first.length < count) {
      first = concatBytes(this.chunks)
      this.chunks = [first]
    }
    if (first.length === count) this.chunks.shift()
    else this.chunks[0] = first.subarray(count)
    this.held -= count
    return first.subarray(0, count)
  }
}

function parseFrame(body: Uint8Array): DeviceLinkEnvelope {
  const envelope: unknown = JSON.parse(decodeUtf8(body))
  if (!isRecord(envelope) || envelope.v !== PROTOCOL_VERSION || typeof envelope.kind !== 'string')
    throw new SkeinError('INVALID_FRAME')
  return envelope as unknown as DeviceLinkEnvelope
}
