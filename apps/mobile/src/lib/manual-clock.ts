import type { Clock, Timer } from './clock'

interface Due {
  id: number
  at: number
  callback: () => void
}

/** For tests: time stands still until `advance` moves it. */
export class ManualClock implements Clock {
  private elapsed = 0
  private nextId = 1
  private readonly due = new Map<number, Due>()
  private wall: number

  constructor(wall = 1_750_000_000_000) {
    this.wall = wall
  }

  now = (): number => this.wall + this.elapsed
  monotonic = (): number => this.elapsed

  setTimeout = (callback: () => void, ms: number): Timer => {
    const id = this.nextId++
    this.due.set(id, { id, at: this.elapsed + Math.max(0, ms), callback })
    return { id }
  }
  clearTimeout = (timer: Timer | null | undefined): void => {
    if (timer) this.due.delete(timer.id as number)
  }

  /** Timers that still wait: zero at the end of a test that cleaned up. */
  get pending(): number {
    return this.due.size
  }

  /** Moves the wall clock alone, as a user or the network may do. */
  setWallClock(now: number): void {
    this.wall = now - this.elapsed
  }

  /** Runs every timer that falls due, in order, with the promises that each one settles. */
  async advance(ms: number): Promise<void> {
    const end = this.elapsed + ms
    await settle()
    for (;;) {
      const next = [...this.due.values()].sort((a, b) => a.at - b.at || a.id - b.id)[0]
      if (!next || next.at > end) break
      this.due.delete(next.id)
      this.elapsed = Math.max(this.elapsed, next.at)
      next.callback()
      await settle()
    }
    this.elapsed = end
    await settle()
  }
}

/** Lets promise chains run to their next timer or outside event. */
export async function settle(turns = 20): Promise<void> {
  for (let turn = 0; turn < turns; turn++) await Promise.resolve()
}
