import type { Clock, Timer } from 'tamber-shared/clock'
import type { DeviceLinkEnvelope } from 'tamber-shared/envelope'
import {
  byteLength,
  encodeReliableFrames,
  reliableRetryDelayMs,
  type TransportRttEstimate,
  updateRetransmitEstimate,
} from 'tamber-shared/reliable-frames'
import {
  MAX_TRANSPORT_PENDING_BYTES,
  MAX_TRANSPORT_PENDING_MESSAGES,
  MAX_TRANSPORT_SEQUENCE_WINDOW,
  TRANSPORT_MAX_PAYLOAD_BYTES,
  TRANSPORT_MAX_RETRY_ATTEMPTS,
  TRANSPORT_RETRY_INTERVAL_MS,
} from 'tamber-shared/reliable-transport'

interface Message {
  envelope: DeviceLinkEnvelope
  bytes: number
}
interface Written extends Message {
  seq: number
  attempts: number
  writtenAt: number
}

/** Bytes on their way at once; what a phone puts together in its memory is limited. */
const MAX_BYTES_ON_THE_WAY = 8_388_608
const RETRY_UNIT_BYTES = 16_384

/**
 * Numbered messages to one phone. Each is kept until the phone has acknowledged it and is written again after a silence
 * or on a new link. A message gets its number with its first write, so that those still waiting can be given up.
 */
export class SendStream {
  readonly streamId = globalThis.crypto.randomUUID()
  /** Messages had to be given up: what the phone follows has a hole. */
  hasLost = false
  private readonly write: (frame: DeviceLinkEnvelope) => void
  private readonly clock: Clock
  private readonly onSilence: () => void
  private readonly rtt: TransportRttEstimate = { srttMs: null, rttVarMs: 0 }
  private written: Written[] = []
  private waiting: Message[] = []
  private bytes = 0
  private nextSeq = 1
  private isOpen = false
  private timer: Timer | null = null

  constructor(write: (frame: DeviceLinkEnvelope) => void, clock: Clock, onSilence: () => void) {
    this.write = write
    this.clock = clock
    this.onSilence = onSilence
  }

  /** Every number below has reached the phone. */
  get baseSeq(): number {
    return this.written[0]?.seq ?? this.nextSeq
  }

  /** False when the message is too large for any stream. */
  send(envelope: DeviceLinkEnvelope): boolean {
    const bytes = byteLength(JSON.stringify(envelope.payload))
    if (bytes > TRANSPORT_MAX_PAYLOAD_BYTES) return false
    this.waiting.push({ envelope, bytes })
    this.bytes += bytes
    this.pump()
    this.makeRoom()
    return true
  }

  /** The link stands: everything unacknowledged goes out again. */
  open(): void {
    this.isOpen = true
    for (const message of this.written) message.attempts = 0
    this.pump()
  }

  /** The way has changed: what the last one may have lost goes out again. */
  resend(): void {
    if (this.isOpen) this.open()
  }

  pause(): void {
    this.isOpen = false
    this.clock.clearTimeout(this.timer)
    this.timer = null
  }

  /** Whether an acknowledgement of this stream may name the number. */
  mayAcknowledge(ackSeq: number): boolean {
    return ackSeq >= this.baseSeq - 1 && ackSeq < this.nextSeq
  }

  acknowledge(ackSeq: number): void {
    if (!this.mayAcknowledge(ackSeq)) return
    while (this.written[0] && this.written[0].seq <= ackSeq) {
      const { attempts, writtenAt, bytes } = this.written.shift() as Written
      this.bytes -= bytes
      // A repeated message says nothing about the way: its acknowledgement may be that of either copy.
      if (attempts === 1) updateRetransmitEstimate(this.rtt, this.clock.monotonic() - writtenAt)
    }
    this.pump()
  }

  private pump(): void {
    if (!this.isOpen) return
    const now = this.clock.monotonic()
    for (const message of this.written) {
      if (message.attempts > 0 && now - message.writtenAt < this.retryDelay(message)) continue
      if (message.attempts >= TRANSPORT_MAX_RETRY_ATTEMPTS) {
        this.pause()
        this.onSilence()
        return
      }
      this.writeOut(message, now)
    }
    let onTheWay = this.written.reduce((sum, { bytes }) => sum + bytes, 0)
    while (this.waiting[0] && this.written.length < MAX_TRANSPORT_SEQUENCE_WINDOW) {
      if (onTheWay > 0 && onTheWay + this.waiting[0].bytes > MAX_BYTES_ON_THE_WAY) break
      const message = { ...(this.waiting.shift() as Message), seq: this.nextSeq++, attempts: 0, writtenAt: 0 }
      this.written.push(message)
      onTheWay += message.bytes
      this.writeOut(message, now)
    }
    if (this.written.length === 0 || this.timer) return
    this.timer = this.clock.setTimeout(() => {
      this.timer = null
      this.pump()
    }, TRANSPORT_RETRY_INTERVAL_MS)
  }

  private writeOut(message: Written, now: number): void {
    message.attempts++
    message.writtenAt = now
    for (const frame of encodeReliableFrames(message.envelope, this.streamId, message.seq, this.baseSeq))
      this.write(frame)
  }

  private retryDelay({ bytes, attempts }: Written): number {
    const units = Math.min(60, Math.max(1, Math.ceil(bytes / RETRY_UNIT_BYTES)))
    return reliableRetryDelayMs(this.rtt, TRANSPORT_RETRY_INTERVAL_MS, units, attempts, bytes)
  }

  /** A phone that stays away costs its oldest news first, answers to its own questions last. */
  private makeRoom(): void {
    while (
      this.waiting.length > 0 &&
      (this.waiting.length + this.written.length > MAX_TRANSPORT_PENDING_MESSAGES ||
        this.bytes > MAX_TRANSPORT_PENDING_BYTES)
    ) {
      const at = Math.max(
        0,
        this.waiting.findIndex(({ envelope }) => envelope.kind === 'push'),
      )
      const [given] = this.waiting.splice(at, 1)
      this.bytes -= given?.bytes ?? 0
      this.hasLost = true
    }
  }
}
