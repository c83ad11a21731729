import { ReceiveStream } from './receive-stream.ts'
import { type Segment, SendStream } from './send-stream.ts'

/** How much may lie unread on one stream, and on all together. */
export const STREAM_WINDOW_BYTES = 1_048_576
export const TOTAL_WINDOW_BYTES = 2 * STREAM_WINDOW_BYTES
/** How much may wait here for the other side's word. */
const MAX_UNACKED_BYTES = 1_048_576
const MAX_OPEN_STREAMS = 256

/** On it, the two ends of the connection talk to each other; nobody opens it. */
export const SIGNAL_STREAM = 0

/** All streams of a connection. Each side opens its own, by turns in the numbers. */
export class Streams {
  readonly outgoing = new Map<number, SendStream>()
  readonly incoming = new Map<number, ReceiveStream>()
  /** Up to where the other side takes bytes, on all streams together. */
  totalLimit = TOTAL_WINDOW_BYTES
  /** The same for this side. */
  granted = TOTAL_WINDOW_BYTES
  private events: { kind: 'open' | 'finish'; stream: number }[] = []
  private sentBytes = 0
  private receivedBytes = 0
  private takenBytes = 0
  private nextOwn: number
  private nextPeer: number
  private turn = 0

  constructor(isCaller: boolean) {
    this.nextOwn = isCaller ? 1 : 2
    this.nextPeer = isCaller ? 2 : 1
    this.outgoing.set(SIGNAL_STREAM, new SendStream(SIGNAL_STREAM, STREAM_WINDOW_BYTES, true))
    this.incoming.set(SIGNAL_STREAM, new ReceiveStream(SIGNAL_STREAM, STREAM_WINDOW_BYTES))
  }

  open(isInteractive: boolean): number {
    const id = this.nextOwn
    this.nextOwn += 2
    this.outgoing.set(id, new SendStream(id, STREAM_WINDOW_BYTES, isInteractive))
    return id
  }
  get unacked(): number {
    let bytes = 0
    for (const stream of this.outgoing.values()) bytes += stream.unacked
    return bytes
  }
  /** Gives how many of the bytes were taken; those must not change any more. */
  write(id: number, data: Uint8Array): number {
    const stream = this.outgoing.get(id)
    if (!stream || stream.isEnding) return 0
    const accepted = Math.max(0, Math.min(data.length, MAX_UNACKED_BYTES - this.unacked))
    stream.write(data.subarray(0, accepted))
    return accepted
  }

  get hasSegment(): boolean {
    for (const stream of this.outgoing.values()) if (stream.hasSegment(this.totalLimit - this.sentBytes)) return true
    return false
  }
  /** The next piece for a packet: what can't wait first, the others by turns. */
  takeSegment(room: number): Segment | null {
    const streams = [...this.outgoing.values()]
    const rest = streams.filter(({ isInteractive }) => !isInteractive)
    const first = rest.length > 0 ? this.turn++ % rest.length : 0
    const order = [
      ...streams.filter(({ isInteractive }) => isInteractive),
      ...rest.slice(first),
      ...rest.slice(0, first),
    ]
    for (const stream of order) {
      const before = stream.offset
      const segment = stream.take(room, this.totalLimit - this.sentBytes)
      this.sentBytes += stream.offset - before
      if (segment) return segment
    }
    return null
  }
  forgetFinished(): void {
    for (const stream of this.outgoing.values()) if (stream.isDone) this.outgoing.delete(stream.id)
  }

  /** False when the other side breaks what was agreed. */
  receive(id: number, offset: number, data: Uint8Array, isLast: boolean): boolean {
    if (!this.openUpTo(id)) return false
    const stream = this.incoming.get(id)
    // A late copy for a stream that is over.
    if (!stream) return id < this.nextPeer
    const before = stream.highest
    if (!stream.receive(offset, data, isLast)) return false
    this.receivedBytes += stream.highest - before
    return this.receivedBytes <= this.granted
  }
  private openUpTo(id: number): boolean {
    if (id === SIGNAL_STREAM || id % 2 !== this.nextPeer % 2) return id === SIGNAL_STREAM
    for (; this.nextPeer <= id; this.nextPeer += 2) {
      if (this.incoming.size >= MAX_OPEN_STREAMS) return false
      this.incoming.set(this.nextPeer, new ReceiveStream(this.nextPeer, STREAM_WINDOW_BYTES))
      this.events.push({ kind: 'open', stream: this.nextPeer })
    }
    return true
  }

  takeSignals(): Uint8Array[] {
    return this.takeFrom(this.incoming.get(SIGNAL_STREAM) as ReceiveStream)
  }
  private takeFrom(stream: ReceiveStream): Uint8Array[] {
    const pieces = stream.take()
    for (const { length } of pieces) this.takenBytes += length
    return pieces
  }
  /** What came since the last time. */
  take() {
    const { events } = this
    this.events = []
    const data: { stream: number; data: Uint8Array }[] = []
    for (const stream of this.incoming.values()) {
      if (stream.id === SIGNAL_STREAM) continue
      for (const piece of this.takeFrom(stream)) data.push({ stream: stream.id, data: piece })
      if (!stream.takeEnd()) continue
      events.push({ kind: 'finish', stream: stream.id })
      this.incoming.delete(stream.id)
    }
    return { events, data }
  }

  /** The streams whose senders need a new limit. */
  renewGrants(): ReceiveStream[] {
    return [...this.incoming.values()].filter((stream) => stream.renewGrant(STREAM_WINDOW_BYTES))
  }
  renewTotal(): boolean {
    if (this.granted - this.takenBytes > TOTAL_WINDOW_BYTES / 2) return false
    this.granted = this.takenBytes + TOTAL_WINDOW_BYTES
    return true
  }
}
