import type { DeviceLinkEnvelope } from 'tamber-shared/envelope'
import { byteLength, type TransportFrame } from 'tamber-shared/reliable-frames'
import {
  MAX_TRANSPORT_REASSEMBLIES,
  MAX_TRANSPORT_REASSEMBLY_BYTES,
  MAX_TRANSPORT_SEQUENCE_WINDOW,
} from 'tamber-shared/reliable-transport'

interface Assembly {
  segments: (string | undefined)[]
  missing: number
  totalBytes: number
  bytes: number
  receivedAt: number
}
export interface ReadyMessage {
  /** The envelope without its payload. */
  env: DeviceLinkEnvelope
  json: string
  bytes: number
  receivedAt: number
  readyAt: number
}

/** One numbered stream of a peer: what arrived, what is complete, and how far it was delivered. */
export class ReceiveStream {
  lastDeliveredSeq: number
  /** Number whose handlers run now. */
  deliveringSeq: number | null = null
  bufferedBytes = 0
  /** The running delivery, if any; `drainRequested` asks it for one more pass. */
  drain: Promise<void> | null = null
  drainRequested = false
  private requestedBaseSeq: number
  readonly assemblies = new Map<number, Assembly>()
  readonly ready = new Map<number, ReadyMessage>()

  constructor(baseSeq: number) {
    this.requestedBaseSeq = baseSeq
    this.lastDeliveredSeq = Math.max(0, baseSeq - 1)
  }

  /** The peer's base never falls, whatever order its frames come in. */
  raiseBase(baseSeq: number): void {
    this.requestedBaseSeq = Math.max(this.requestedBaseSeq, baseSeq)
  }

  /** Moves past the numbers that the peer has given up. */
  applyReceiveStreamBase(): void {
    const base = this.requestedBaseSeq
    if (base - 1 <= this.lastDeliveredSeq) return
    if (this.deliveringSeq !== null && this.deliveringSeq < base) return
    for (const seq of [...this.ready.keys(), ...this.assemblies.keys()]) if (seq < base) this.drop(seq)
    this.lastDeliveredSeq = base - 1
  }

  /** Keeps the frame; false when there is no room for it, so that its sender must write it again. */
  store(env: DeviceLinkEnvelope, frame: TransportFrame, now: number): boolean {
    const { seq, segment } = frame.meta
    if (this.ready.has(seq)) return true
    if (segment) return this.storeSegment(env, frame, segment, now)
    // Never more than one segment: its length serves, and every message is spared a count of its bytes.
    const bytes = frame.data.length
    if (!this.ensureReceiveCapacity(seq, bytes, false)) return false
    // A whole message replaces segments of an earlier one: its sender gave that up and skips the number.
    this.drop(seq)
    this.complete(seq, { env, json: frame.data, bytes, receivedAt: now, readyAt: now })
    return true
  }

  /** Frees the message and moves past it. */
  delivered(seq: number): void {
    this.drop(seq)
    this.lastDeliveredSeq = Math.max(this.lastDeliveredSeq, seq)
  }

  /** Drops what is held; how far the stream was delivered stays. */
  forgetHeld(): void {
    this.ready.clear()
    this.assemblies.clear()
    this.bufferedBytes = 0
  }

  private storeSegment(
    env: DeviceLinkEnvelope,
    frame: TransportFrame,
    segment: { index: number; total: number; totalBytes: number },
    now: number,
  ): boolean {
    const { seq } = frame.meta
    const known = this.assemblies.get(seq)
    if (known && (known.segments.length !== segment.total || known.totalBytes !== segment.totalBytes)) this.drop(seq)
    if (this.assemblies.get(seq)?.segments[segment.index] !== undefined) return true
    const bytes = byteLength(frame.data)
    if (!this.ensureReceiveCapacity(seq, bytes, true)) return false
    const assembly = this.assemblies.get(seq) ?? {
      segments: new Array<string | undefined>(segment.total).fill(undefined),
      missing: segment.total,
      totalBytes: segment.totalBytes,
      bytes: 0,
      receivedAt: now,
    }
    this.assemblies.set(seq, assembly)
    assembly.segments[segment.index] = frame.data
    assembly.missing--
    assembly.bytes += bytes
    this.bufferedBytes += bytes
    if (assembly.missing > 0) return true
    this.drop(seq)
    // Segments that do not add up are forgotten, and the sender writes the message again.
    if (assembly.bytes !== assembly.totalBytes) return false
    const json = assembly.segments.join('')
    this.complete(seq, { env, json, bytes: assembly.bytes, receivedAt: assembly.receivedAt, readyAt: now })
    return true
  }

  private complete(seq: number, message: ReadyMessage): void {
    this.ready.set(seq, message)
    this.bufferedBytes += message.bytes
  }

  private fits(seq: number, bytes: number, needsAssembly: boolean): boolean {
    const held = this.ready.size + this.assemblies.size + (this.ready.has(seq) || this.assemblies.has(seq) ? 0 : 1)
    const assembling = this.assemblies.size + (needsAssembly && !this.assemblies.has(seq) ? 1 : 0)
    return (
      held <= MAX_TRANSPORT_SEQUENCE_WINDOW &&
      assembling <= MAX_TRANSPORT_REASSEMBLIES &&
      this.bufferedBytes + bytes <= MAX_TRANSPORT_REASSEMBLY_BYTES
    )
  }

  /** The message that everything waits for may always push out later ones; they come again. */
  private ensureReceiveCapacity(seq: number, bytes: number, needsAssembly: boolean): boolean {
    if (this.fits(seq, bytes, needsAssembly)) return true
    if (seq !== this.lastDeliveredSeq + 1) return false
    while (!this.fits(seq, bytes, needsAssembly)) {
      let last = seq
      for (const held of this.ready.keys()) last = Math.max(last, held)
      for (const held of this.assemblies.keys()) last = Math.max(last, held)
      if (last === seq) return false
      this.drop(last)
    }
    return true
  }

  private drop(seq: number): void {
    const held = this.ready.get(seq) ?? this.assemblies.get(seq)
    if (!held) return
    this.bufferedBytes -= held.bytes
    this.ready.delete(seq)
    this.assemblies.delete(seq)
  }
}
