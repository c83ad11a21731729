import type { Clock, Timer } from '../../clock.ts'

const FIRST_MS = 500
const LONGEST_MS = 15_000

/** Tries again after half a second, then ever later, until it is told that all is well. */
export class RetryDelays {
  private next = FIRST_MS
  private timer: Timer | null = null
  private readonly clock: Clock

  constructor(clock: Clock) {
    this.clock = clock
  }

  /** Nothing when a try is planned already. */
  plan(attempt: () => void): void {
    if (this.timer) return
    this.timer = this.clock.setTimeout(() => {
      this.timer = null
      attempt()
    }, this.next)
    this.next = Math.min(LONGEST_MS, 2 * this.next)
  }
  cancel(): void {
    this.clock.clearTimeout(this.timer)
    this.timer = null
  }
  reset(): void {
    this.cancel()
    this.next = FIRST_MS
  }
}
