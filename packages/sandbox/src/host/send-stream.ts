import { randomUUID } from 'node:crypto'
import type { DeviceLinkEnvelope } from 'tamber-shared/envelope'
import { encodeReliableFrames } from 'tamber-shared/reliable-frames'
import {
  makeTransportSkipPayload,
  TRANSPORT_MAX_PAYLOAD_BYTES,
  TRANSPORT_PENDING_PUSH_MAX_AGE_MS,
  TRANSPORT_RETRY_INTERVAL_MS,
} from 'tamber-shared/reliable-transport'
import type { Clock, Timer } from '../clock.ts'

interface Pending {
  seq: number
  envelope: DeviceLinkEnvelope
  queuedAt: number
  writtenAt: number | null
}

/** Writes that may be on their way at once, unacknowledged. */
const WINDOW = 64

/**
 * Numbered messages to one phone. Each stays until the phone has acknowledged it, and is written again after a silence
 * or a new link; what a phone missed for too long is replaced by a placeholder that only keeps its number.
 */
export class SendStream {
  readonly streamId = randomUUID()
  private readonly write: (frame: DeviceLinkEnvelope) => void
  private readonly clock: Clock
  private pending: Pending[] = []
  private nextSeq = 1
  private open = false
  private timer: Timer | null = null

  constructor(write: (frame: DeviceLinkEnvelope) => void, clock: Clock) {
    this.write = write
    this.clock = clock
  }

  /** The oldest number that the phone may still ask for. */
  get baseSeq(): number {
    return this.pending[0]?.seq ?? this.nextSeq
  }

  fits(envelope: DeviceLinkEnvelope): boolean {
    return Buffer.byteLength(JSON.stringify(envelope.payload)) <= TRANSPORT_MAX_PAYLOAD_BYTES
  }

  send(envelope: DeviceLinkEnvelope): void {
    this.pending.push({ seq: this.nextSeq++, envelope, queuedAt: this.clock.monotonic(), writtenAt: null })
    this.pump()
  }

  /** The link stands: everything unacknowledged goes out again. */
  resume(): void {
    this.open = true
    for (const entry of this.pending) entry.writtenAt = null
    this.pump()
  }

  pause(): void {
    this.open = false
    this.clock.clearTimeout(this.timer)
    this.timer = null
  }

  /** Whether the number is one that an acknowledgement of this stream may name. */
  isPlausibleAck(ackSeq: number): boolean {
    return ackSeq >= this.baseSeq - 1 && ackSeq < this.nextSeq
  }

  acknowledge(ackSeq: number): void {
    if (ackSeq >= this.nextSeq) return
    this.pending = this.pending.filter((entry) => entry.seq > ackSeq)
    this.pump()
  }

  private pump(): void {
    if (!this.open) return
    const now = this.clock.monotonic()
    for (const entry of this.pending.slice(0, WINDOW)) {
      if (entry.writtenAt !== null && now - entry.writtenAt < TRANSPORT_RETRY_INTERVAL_MS) continue
      if (entry.envelope.kind === 'push' && now - entry.queuedAt > TRANSPORT_PENDING_PUSH_MAX_AGE_MS) {
        entry.envelope = { ...entry.envelope, payload: makeTransportSkipPayload() }
      }
      entry.writtenAt = now
      for (const frame of encodeReliableFrames(entry.envelope, this.streamId, entry.seq, this.baseSeq))
        this.write(frame)
    }
    if (this.pending.length === 0 || this.timer) return
    this.timer = this.clock.setTimeout(() => {
      this.timer = null
      this.pump()
    }, TRANSPORT_RETRY_INTERVAL_MS)
  }
}
