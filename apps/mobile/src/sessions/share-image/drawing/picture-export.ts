import { type Clock, systemClock, type Timer } from '@/lib/clock'
import { createDeferred } from '@/lib/deferred'
import type { ConversationShareAssetGate } from './asset-gate'

const DECODE_MS = 15_000
const MOST_MS = 20_000

export const CONTENT_TOO_LARGE = 'conversation share content is too large'

interface PictureExportPorts {
  gate: ConversationShareAssetGate
  /** Draws the picture anew with those of its own pictures that can be seen. */
  drawWith(ready: ReadonlySet<string>): void
  /** The drawing as PNG in base64, or null when it isn't there. */
  capture(): Promise<string> | null
  clock?: Clock
}

/** The way from a drawing to its PNG. A picture that decodes slowly would be an empty box in it: it is waited for. */
export class PictureExport {
  private state: 'idle' | 'decoding' | 'layout' | 'capturing' | 'settled' = 'idle'
  private readonly outcome = createDeferred<string>()
  private readonly timers: Timer[] = []
  private readonly ports: PictureExportPorts
  private readonly clock: Clock

  constructor(ports: PictureExportPorts) {
    this.ports = ports
    this.clock = ports.clock ?? systemClock
  }

  /** The same export however often it is asked for. */
  start(): Promise<string> {
    if (this.state !== 'idle') return this.outcome.promise
    this.state = 'decoding'
    this.timers.push(
      this.clock.setTimeout(() => this.fail('conversation share svg export timed out'), MOST_MS),
      this.clock.setTimeout(() => this.drawDecoded(), DECODE_MS),
    )
    void this.ports.gate.waitUntilSettled().then(() => this.drawDecoded())
    return this.outcome.promise
  }

  private drawDecoded(): void {
    if (this.state !== 'decoding') return
    this.state = 'layout'
    this.ports.drawWith(this.ports.gate.finish())
  }

  /** The drawing stands as it shall be. */
  drawn(isTooLarge: boolean): void {
    if (this.state !== 'layout') return
    this.state = 'capturing'
    this.capture(isTooLarge).then(
      (png) => this.settle(() => this.outcome.resolve(png)),
      (error) => this.settle(() => this.outcome.reject(error)),
    )
  }

  private async capture(isTooLarge: boolean): Promise<string> {
    if (isTooLarge) throw new Error(CONTENT_TOO_LARGE)
    const captured = this.ports.capture()
    if (!captured) throw new Error('conversation share svg renderer is unavailable')
    const png = await captured
    if (!png) throw new Error('conversation share svg export was empty')
    return png
  }

  cancel(): void {
    if (this.state !== 'idle') this.fail('conversation share svg export cancelled')
  }

  private fail(message: string): void {
    this.settle(() => this.outcome.reject(new Error(message)))
  }

  private settle(tell: () => void): void {
    if (this.state === 'settled') return
    this.state = 'settled'
    for (const timer of this.timers) this.clock.clearTimeout(timer)
    this.ports.gate.finish()
    tell()
  }
}
