/*
 * Queues callbacks as frames and runs them when draw is called.
 */
import type { Frames } from './frames'

/** For tests: draws only when told to. */
export class ManualFrames implements Frames {
  private waiting = new Map<number, () => void>()
  private next = 1
  request = (callback: () => void) => {
    this.waiting.set(this.next, callback)
    return this.next++
  }
  cancel = (frame: number) => void this.waiting.delete(frame)
  draw(times = 1): void {
    for (let index = 0; index < times; index++) {
      // Copied and cleared before running, so a callback that requests another frame waits for the
      // next round instead of extending this one.
      const due = [...this.waiting.values()]
      this.waiting.clear()
      for (const callback of due) callback()
    }
  }
  get pending() {
    return this.waiting.size
  }
}
