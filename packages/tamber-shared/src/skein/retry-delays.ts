import type { Clock, Timer } from '../clock.ts'

/** Tries again after a while, then ever later, until it is told that all is well. */
export class RetryDelays {
  private next: number
  private timer: Timer | null = null
  private readonly clock: Clock
  private readonly firstMs: number
  private readonly longestMs: number

  constructor(clock: Clock, firstMs = 500, longestMs = 15_000) {
    this.clock = clock
    this.firstMs = firstMs
    this.longestMs = longestMs
    this.next = firstMs
  }

  /** Nothing when a try is planned already. */
  plan(attempt: () => void): void {
    if (this.timer) return
    this.timer = this.clock.setTimeout(() => {
      this.timer = null
      attempt()
    }, this.next)
    this.next = Math.min(this.longestMs, 2 * this.next)
  }
  cancel(): void {
    this.clock.clearTimeout(this.timer)
    this.timer = null
  }
  reset(): void {
    this.cancel()
    this.next = this.firstMs
  }
}
