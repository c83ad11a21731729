/*
 * Delivers business frames one after another, starting each once the delivery before it has
 * settled. Count and bytes cover the running frame as well as the waiting ones, and what goes
 * beyond the limits is dropped with a warning. A reset raises the generation, which cuts off
 * queued work and its late bookkeeping.
 */
import type { DeviceLinkEnvelope } from 'tamber-shared/envelope'
import { byteLength } from 'tamber-shared/reliable-frames'
import type { ClientParts } from '../client-parts'

const MAX_FRAMES = 128
const MAX_BYTES = 16_777_216

/** Business frames outside the numbered streams: handled one at a time, in the order in which they came. */
export class LegacyInbound {
  private readonly parts: ClientParts
  private chain: Promise<unknown> | null = null
  private frames = 0
  private bytes = 0
  /** Work queued for an earlier connection neither runs nor counts. */
  private generation = 0

  constructor(parts: ClientParts) {
    this.parts = parts
  }

  enqueueLegacyEnvelope(envelope: DeviceLinkEnvelope, text: string): void {
    const { connection, dispatch, log } = this.parts
    const bytes = byteLength(text)
    // With 128 frames held the next one is dropped, while a frame that brings the bytes to exactly
    // MAX_BYTES still fits.
    if (this.frames >= MAX_FRAMES || this.bytes + bytes > MAX_BYTES) {
      log.warn(`dropping legacy device-link frame under backpressure kind=${envelope.kind} queued=${this.frames}`)
      return
    }
    this.frames++
    this.bytes += bytes
    const { generation } = this
    const { epoch } = connection
    if (this.chain) {
      // The connection is checked when the turn comes, not when the frame is queued.
      const next = () =>
        !connection.isStopped && connection.epoch === epoch && this.generation === generation
          ? dispatch.deliver(envelope)
          : undefined
      // The same function follows success and failure, so one failed delivery does not stop the
      // frames behind it.
      this.trackLegacyInbound(this.chain.then(next, next), bytes, generation)
      return
    }
    try {
      const delivery = dispatch.deliver(envelope)
      // A delivery that finished at once leaves the chain empty, and the next frame can run
      // directly too.
      if (typeof delivery === 'boolean') this.release(bytes, generation)
      else this.trackLegacyInbound(delivery, bytes, generation)
    } catch (error) {
      this.release(bytes, generation)
      log.error('device-link legacy frame failed', error)
    }
  }

  reset(): void {
    this.generation++
    this.chain = null
    this.frames = 0
    this.bytes = 0
  }

  private trackLegacyInbound(delivery: Promise<unknown>, bytes: number, generation: number): void {
    this.chain = delivery
    delivery
      .catch((error) => this.parts.log.error('device-link legacy frame failed', error))
      .finally(() => {
        this.release(bytes, generation)
        // Only the last link may empty the chain; an earlier one that ends must leave it to those
        // queued after it.
        if (this.generation === generation && this.chain === delivery) this.chain = null
      })
  }

  private release(bytes: number, generation: number): void {
    // The counters started again at zero on reset, and a late release would push them below it.
    if (this.generation !== generation) return
    this.frames--
    this.bytes -= bytes
  }
}
