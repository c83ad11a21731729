/*
 * Holds back a fast-changing text so that each shown value stays for at least a second. Setting
 * only records the newest text and starts a timer if none runs; when it fires, whatever is newest
 * then is shown.
 */
import { type Clock, systemClock, type Timer } from '@/lib/clock'
import { createStore } from '@/lib/store'

export const WORKING_STATUS_MIN_INTERVAL_MS = 1000

/** A line that is rewritten all the time, slowed down so that it can be read. */
export class SteadyText {
  readonly shown
  private readonly clock: Clock
  private latest: string
  private changedAt: number
  private timer: Timer | null = null

  constructor(text: string, clock: Clock = systemClock) {
    this.shown = createStore(text)
    this.latest = text
    this.clock = clock
    this.changedAt = clock.monotonic()
  }

  set(text: string): void {
    this.latest = text
    // The shown text is wanted again, so a waiting change is called off.
    if (text === this.shown.get()) {
      this.dispose()
      return
    }
    // Changed at 0 and set at 300, it waits 700 ms; after a longer quiet time the result is
    // negative and is raised to 0 below.
    const wait = this.changedAt + WORKING_STATUS_MIN_INTERVAL_MS - this.clock.monotonic()
    // A running timer is kept, since restarting it on every change could put off the update
    // forever.
    this.timer ??= this.clock.setTimeout(
      () => {
        this.timer = null
        this.changedAt = this.clock.monotonic()
        this.shown.set(this.latest)
      },
      Math.max(0, wait),
    )
  }

  /**
   * An arrow function, so it can be handed over as a cleanup without losing its object.
   */
  dispose = (): void => {
    this.clock.clearTimeout(this.timer)
    this.timer = null
  }
}
