import type { DeviceLinkEnvelope } from 'tamber-shared/envelope'
import { decodeTransportJson, type TransportFrame } from 'tamber-shared/reliable-frames'
import { isTransportSkipPayload, MAX_TRANSPORT_SEQUENCE_WINDOW } from 'tamber-shared/reliable-transport'

interface Held {
  envelope: DeviceLinkEnvelope
  pieces: (string | undefined)[]
  missing: number
}

/** Puts a phone's numbered frames together and hands each message on once, in order. */
export class ReceiveStream {
  readonly streamId: string
  private delivered: number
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

  accept(envelope: DeviceLinkEnvelope, { meta, data }: TransportFrame): void {
    if (meta.baseSeq !== undefined) this.skipTo(meta.baseSeq)
    if (meta.seq <= this.delivered || meta.seq > this.delivered + MAX_TRANSPORT_SEQUENCE_WINDOW) return
    const total = meta.segment?.total ?? 1
    let message = this.held.get(meta.seq)
    if (!message || message.pieces.length !== total) {
      message = { envelope, pieces: new Array(total), missing: total }
      this.held.set(meta.seq, message)
    }
    const index = meta.segment?.index ?? 0
    if (message.pieces[index] === undefined) {
      message.pieces[index] = data
      message.missing--
    }
    this.drain()
  }

  /** The phone has given up on everything below. */
  skipTo(baseSeq: number): void {
    if (baseSeq - 1 <= this.delivered) return
    this.delivered = baseSeq - 1
    for (const seq of this.held.keys()) if (seq < baseSeq) this.held.delete(seq)
    this.drain()
  }

  private drain(): void {
    for (;;) {
      const next = this.held.get(this.delivered + 1)
      if (!next || next.missing > 0) return
      this.delivered++
      this.held.delete(this.delivered)
      const payload = parse(next.pieces.join(''))
      // A message that no one can read must not hold back those behind it.
      if (payload !== undefined && !isTransportSkipPayload(payload)) this.deliver({ ...next.envelope, payload })
    }
  }
}

function parse(text: string): unknown {
  try {
    return decodeTransportJson(text)
  } catch {
    return undefined
  }
}
