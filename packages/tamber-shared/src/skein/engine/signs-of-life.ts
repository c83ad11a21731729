import type { Clock } from '../../clock.ts'

/** An idle connection asks whether the other side is still there. */
const QUIET_MS = 15_000
const LOST_MS = 40_000

/** When the other side was heard last, and who waits for its next word. */
export class SignsOfLife {
  /** When to ask for one. */
  askAt: number
  private heardAt: number
  private awaited: (() => void)[] = []
  private readonly clock: Clock

  constructor(clock: Clock) {
    this.clock = clock
    this.heardAt = clock.monotonic()
    this.askAt = this.heardAt + QUIET_MS
  }
  heard(now: number): void {
    this.heardAt = now
    this.askAt = now + QUIET_MS
    this.settle()
  }
  isLost(now: number): boolean {
    return now - this.heardAt >= LOST_MS
  }
  /** True when it is time to ask, once for each time. */
  takeQuestion(now: number): boolean {
    if (now < this.askAt) return false
    this.askAt = now + QUIET_MS
    return true
  }

  /** Resolves with the next word. `onSilence` is called when none comes for so long; then somebody has to `settle`. */
  next(withinMs: number, onSilence: () => void): Promise<void> {
    const timer = this.clock.setTimeout(onSilence, withinMs)
    return new Promise((resolve) =>
      this.awaited.push(() => {
        this.clock.clearTimeout(timer)
        resolve()
      }),
    )
  }
  /** Nobody waits any more. */
  settle(): void {
    const { awaited } = this
    this.awaited = []
    for (const done of awaited) done()
  }
}
