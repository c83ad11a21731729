import type { NumberRange } from './packet-numbers.ts'

// Loss detection and the size of the window go by RFC 9002.

const REORDERING = 3
const GRANULARITY_MS = 5
const FIRST_RTT_MS = 300
export const MAX_ACK_DELAY_MS = 20
/** A way that was gone is found again soon after its return. */
const MAX_PROBE_MS = 2_000
const FIRST_PACKETS = 10
const MAX_WINDOW_BYTES = 4 * 1_048_576
const AFTER_LOSS = 0.7

/** What a packet carried and must not be lost with it. */
export interface Cargo {
  sent?(): void
  acked(): void
  lost(): void
  repeat(): void
}
interface SentPacket {
  sentAt: number
  bytes: number
  cargo: Cargo[]
}

/** Knows which packets are underway, when one is lost, and how many there may be. */
export class Recovery {
  smoothedRtt = FIRST_RTT_MS
  /** Probes that nobody answered. */
  probes = 0
  /** Each makes the next one wait twice as long, unless the other side is heard meanwhile. */
  private delays = 0
  private rttVariation = FIRST_RTT_MS / 2
  private latestRtt = 0
  private packetBytes: number
  private window: number
  private threshold = Number.POSITIVE_INFINITY
  private underway = 0
  private readonly sent = new Map<number, SentPacket>()
  private largestAcked = -1
  private lastSentAt = 0
  private lossAt = Number.POSITIVE_INFINITY
  /** Losses among packets sent before then belong to one jam. */
  private jamUntil = Number.NEGATIVE_INFINITY

  constructor(packetBytes: number) {
    this.packetBytes = packetBytes
    this.window = FIRST_PACKETS * packetBytes
  }

  /** Another way, with other packets and another speed. */
  startAnew(packetBytes: number): void {
    this.packetBytes = packetBytes
    this.window = FIRST_PACKETS * packetBytes
    this.threshold = Number.POSITIVE_INFINITY
    this.latestRtt = 0
    this.probes = 0
    this.delays = 0
  }
  /** Something came, if no answer: the way is there, and what is lost there must not wait for long. */
  onHeard(): void {
    this.delays = Math.min(this.delays, 1)
  }
  get hasRoom(): boolean {
    return this.underway < this.window
  }

  onSent(number: number, bytes: number, cargo: Cargo[], now: number): void {
    this.sent.set(number, { sentAt: now, bytes, cargo })
    this.underway += bytes
    this.lastSentAt = now
    for (const item of cargo) item.sent?.()
  }

  onAck(ranges: NumberRange[], ackDelay: number, now: number): void {
    const [newest] = ranges
    const [oldest] = this.sent.keys()
    if (!newest || oldest === undefined) return
    const wasFull = this.underway >= this.window / 2
    const last = this.sent.get(newest.last)
    if (last) this.measure(now - last.sentAt, ackDelay)
    let acked = 0
    for (const { first, last } of ranges) {
      for (let number = Math.max(first, oldest); number <= last; number++) acked += this.settle(number)
    }
    if (acked === 0) return
    this.probes = 0
    this.delays = 0
    this.largestAcked = Math.max(this.largestAcked, newest.last)
    if (wasFull) this.grow(acked)
    this.detectLosses(now)
  }

  private settle(number: number): number {
    const packet = this.sent.get(number)
    if (!packet) return 0
    this.sent.delete(number)
    this.underway -= packet.bytes
    for (const item of packet.cargo) item.acked()
    return packet.bytes
  }
  private measure(rtt: number, ackDelay: number): void {
    const sample = Math.max(0, rtt - Math.min(ackDelay, MAX_ACK_DELAY_MS))
    if (this.latestRtt === 0) {
      this.smoothedRtt = sample
      this.rttVariation = sample / 2
    } else {
      this.rttVariation = 0.75 * this.rttVariation + 0.25 * Math.abs(this.smoothedRtt - sample)
      this.smoothedRtt = 0.875 * this.smoothedRtt + 0.125 * sample
    }
    this.latestRtt = Math.max(sample, 0.001)
  }
  private grow(acked: number): void {
    const step = this.window < this.threshold ? acked : (this.packetBytes * acked) / this.window
    this.window = Math.min(MAX_WINDOW_BYTES, this.window + step)
  }

  private detectLosses(now: number): void {
    const patience = Math.max(GRANULARITY_MS, 1.125 * Math.max(this.smoothedRtt, this.latestRtt))
    this.lossAt = Number.POSITIVE_INFINITY
    for (const [number, packet] of this.sent) {
      if (number > this.largestAcked) break
      if (this.largestAcked - number < REORDERING && packet.sentAt > now - patience) {
        this.lossAt = Math.min(this.lossAt, packet.sentAt + patience)
        continue
      }
      this.sent.delete(number)
      this.underway -= packet.bytes
      if (packet.sentAt > this.jamUntil) {
        this.jamUntil = now
        this.threshold = Math.max(FIRST_PACKETS * this.packetBytes, this.window * AFTER_LOSS)
        this.window = this.threshold
      }
      for (const item of packet.cargo) item.lost()
    }
  }

  /** When to look again, if nothing comes before. */
  get deadline(): number {
    return Math.min(this.lossAt, this.sent.size > 0 ? this.lastSentAt + this.probeAfter : Number.POSITIVE_INFINITY)
  }
  private get probeAfter(): number {
    const patience = this.smoothedRtt + Math.max(4 * this.rttVariation, GRANULARITY_MS) + MAX_ACK_DELAY_MS
    return Math.min(MAX_PROBE_MS, patience * 2 ** this.delays)
  }

  /** True when nothing was heard for so long that the other side must be asked. */
  onDeadline(now: number): boolean {
    if (now >= this.lossAt) {
      this.detectLosses(now)
      return false
    }
    if (now < this.deadline) return false
    this.probes++
    this.delays++
    // The oldest go out once more: if they were lost, that is what the other side waits for.
    let repeated = 0
    for (const { cargo } of this.sent.values()) {
      for (const item of cargo) item.repeat()
      repeated += cargo.length
      if (repeated >= 2) break
    }
    return true
  }
}
