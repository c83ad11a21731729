import { type Clock, systemClock, type Timer } from '@/lib/clock'
import {
  type DirectoryBudget,
  observeDirectoryBudgetExpiry,
  scheduleDirectoryBudgetRetirement,
} from '../devices/directory-budget'

interface Moment {
  wall: number
  mono: number
}

/** Calls for a new directory when the one on show has been trusted long enough. */
export class DirectoryDisplay {
  private readonly renew: () => void
  private readonly clock: Clock
  private budget: DirectoryBudget | null = null
  private timer: Timer | null = null

  constructor(renew: () => void, clock: Clock = systemClock) {
    this.renew = renew
    this.clock = clock
  }

  now = (): Moment => ({ wall: this.clock.now(), mono: this.clock.monotonic() })

  /** `since` is when it was asked for: the answer may have been long on its way. */
  show(since: Moment, remainingMs: number): void {
    this.dispose()
    const budget: DirectoryBudget = {
      token: {},
      owner: this,
      expired: false,
      retired: false,
      retireScheduled: false,
      wallUntil: since.wall + remainingMs,
      monoUntil: since.mono + remainingMs,
    }
    this.budget = budget
    this.timer = this.clock.setTimeout(() => {
      if (!this.isExpired()) return
      scheduleDirectoryBudgetRetirement(budget, () => {
        budget.retired = true
        if (this.budget === budget) this.renew()
      })
    }, remainingMs)
  }

  isExpired(): boolean {
    const { wall, mono } = this.now()
    return this.budget !== null && observeDirectoryBudgetExpiry(this.budget, wall, mono)
  }

  dispose(): void {
    this.clock.clearTimeout(this.timer)
    this.timer = null
    this.budget = null
  }
}
