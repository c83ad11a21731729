import type { Cargo } from './recovery.ts'

/** A piece of a stream, as a packet carries it. It stays until the other side has it. */
export class Segment implements Cargo {
  readonly stream: SendStream
  readonly offset: number
  readonly data: Uint8Array
  /** Nothing comes after it. */
  readonly isLast: boolean
  isAcked = false
  isWaiting = false
  private copiesUnderway = 0
  private parts: Segment[] = []

  constructor(stream: SendStream, offset: number, data: Uint8Array, isLast = false) {
    this.stream = stream
    this.offset = offset
    this.data = data
    this.isLast = isLast
  }
  sent(): void {
    this.copiesUnderway++
  }
  acked(): void {
    if (this.isAcked) return
    this.isAcked = true
    if (this.parts.length === 0) this.stream.settle(this)
    for (const part of this.parts) part.acked()
  }
  lost(): void {
    if (--this.copiesUnderway === 0) this.repeat()
  }
  /** Sends it once more, whether or not it is known to be lost. */
  repeat(): void {
    if (this.parts.length > 0) for (const part of this.parts) part.repeat()
    else if (!this.isAcked && !this.isWaiting) this.stream.resend(this)
  }
  /** For a way that takes smaller packets than the one before. */
  split(length: number): Segment {
    const { stream, offset, data, isLast } = this
    const first = new Segment(stream, offset, data.subarray(0, length))
    const rest = new Segment(stream, offset + length, data.subarray(length), isLast)
    this.parts = [first, rest]
    stream.resend(rest)
    return first
  }
}

/** What this side says on one stream. */
export class SendStream {
  readonly id: number
  readonly isInteractive: boolean
  /** Up to where the other side has room for it. */
  limit: number
  /** Of the next byte that was never sent. */
  offset = 0
  /** Bytes that the other side has not confirmed. */
  unacked = 0
  private queue: Uint8Array[] = []
  private again: Segment[] = []
  private end: 'open' | 'wanted' | 'sent' | 'acked' = 'open'

  constructor(id: number, limit: number, isInteractive = false) {
    this.id = id
    this.limit = limit
    this.isInteractive = isInteractive
  }
  get isDone(): boolean {
    return this.end === 'acked' && this.unacked === 0
  }
  get isEnding(): boolean {
    return this.end !== 'open'
  }

  write(data: Uint8Array): void {
    if (data.length === 0) return
    this.queue.push(data)
    this.unacked += data.length
  }
  finish(): void {
    if (this.end === 'open') this.end = 'wanted'
  }

  settle({ isLast, data }: Segment): void {
    this.unacked -= data.length
    if (isLast) this.end = 'acked'
  }
  resend(segment: Segment): void {
    segment.isWaiting = true
    this.again.push(segment)
  }

  hasSegment(allowance: number): boolean {
    if (this.again.length > 0) return true
    return this.queue.length > 0 ? allowance > 0 && this.limit > this.offset : this.end === 'wanted'
  }
  /** The next piece of at most so many bytes; `allowance` bounds what was never sent before. */
  take(room: number, allowance: number): Segment | null {
    for (let segment = this.again.shift(); segment; segment = this.again.shift()) {
      segment.isWaiting = false
      if (!segment.isAcked) return segment.data.length > room ? segment.split(room) : segment
    }
    const [chunk] = this.queue
    if (!chunk) {
      if (this.end !== 'wanted') return null
      this.end = 'sent'
      return new Segment(this, this.offset, new Uint8Array(), true)
    }
    const length = Math.min(room, chunk.length, allowance, this.limit - this.offset)
    if (length <= 0) return null
    const segment = new Segment(this, this.offset, chunk.subarray(0, length))
    this.offset += length
    if (length === chunk.length) this.queue.shift()
    else this.queue[0] = chunk.subarray(length)
    return segment
  }
}
