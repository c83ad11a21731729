import type { DeviceLinkEnvelope } from 'tamber-shared/envelope'
import { decodeTransportJson, type TransportFrame } from 'tamber-shared/reliable-frames'
import {
  isTransportSkipPayload,
  MAX_TRANSPORT_REASSEMBLY_BYTES,
  MAX_TRANSPORT_SEQUENCE_WINDOW,
} from 'tamber-shared/reliable-transport'

interface Held {
  envelope: DeviceLinkEnvelope
  pieces: (string | undefined)[]
  missing: number
  totalBytes: number | undefined
}

/** Puts a phone's numbered frames together and hands each message on once, in order. */
export class ReceiveStream {
  readonly streamId: string
  private delivered: number
  private heldLength = 0
  private readonly held = new Map<number, Held>()
  private readonly deliver: (envelope: DeviceLinkEnvelope) => void

  constructor(streamId: string, baseSeq: number, deliver: (envelope: DeviceLinkEnvelope) => void) {
    this.streamId = streamId
    this.delivered = baseSeq - 1
    this.deliver = deliver
  }

  /** Every message up to this number has been handed on. */
  get ackSeq(): number {
    return this.delivered
  }

  /** True when the phone should hear how far we are: a message is whole, or it repeats what we have. */
  accept(envelope: DeviceLinkEnvelope, { meta, data }: TransportFrame): boolean {
    if (meta.baseSeq !== undefined) this.skipTo(meta.baseSeq)
    const { seq, segment } = meta
    if (seq <= this.delivered) return true
    const isNext = seq === this.delivered + 1
    const isTooMuch = this.heldLength + data.length > MAX_TRANSPORT_REASSEMBLY_BYTES
    // What finds no room comes again later; the next message in turn always gets in.
    if (seq > this.delivered + MAX_TRANSPORT_SEQUENCE_WINDOW || (isTooMuch && !isNext)) return false
    const total = segment?.total ?? 1
    let message = this.held.get(seq)
    if (!message || message.pieces.length !== total) {
      this.drop(seq)
      message = { envelope, pieces: new Array(total), missing: total, totalBytes: segment?.totalBytes }
      this.held.set(seq, message)
    }
    const index = segment?.index ?? 0
    if (message.pieces[index] === undefined) {
      message.pieces[index] = data
      message.missing--
      this.heldLength += data.length
    }
    if (message.missing > 0) return false
    this.drain()
    return true
  }

  /** The phone has given up on everything below. */
  skipTo(baseSeq: number): void {
    if (baseSeq - 1 <= this.delivered) return
    this.delivered = baseSeq - 1
    for (const seq of [...this.held.keys()]) if (seq < baseSeq) this.drop(seq)
    this.drain()
  }

  private drain(): void {
    for (;;) {
      const next = this.held.get(this.delivered + 1)
      if (!next || next.missing > 0) return
      this.delivered++
      this.drop(this.delivered)
      const payload = parse(next)
      // A message that no one can read must not hold back those behind it.
      if (payload !== undefined && !isTransportSkipPayload(payload)) this.deliver({ ...next.envelope, payload })
    }
  }

  private drop(seq: number): void {
    const message = this.held.get(seq)
    if (!message) return
    this.held.delete(seq)
    for (const piece of message.pieces) this.heldLength -= piece?.length ?? 0
  }
}

function parse({ pieces, totalBytes }: Held): unknown {
  try {
    return decodeTransportJson(pieces.join(''), totalBytes)
  } catch {
    return undefined
  }
}
