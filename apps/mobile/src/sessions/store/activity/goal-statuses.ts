import type { GoalStatus } from 'tamber-shared/records'
import { deepValueEqual } from '../record-equality'
import type { StoreCore } from '../store-core'

/** What each session's host last said of its goal; null where it said that there is none. */
export class GoalStatuses {
  private readonly core: StoreCore
  private readonly statuses = new Map<string, GoalStatus | null>()

  constructor(core: StoreCore) {
    this.core = core
  }

  getGoalStatus = (sessionId: string): GoalStatus | null => this.statuses.get(sessionId) ?? null
  setGoalStatus(sessionId: string, status: GoalStatus | null): void {
    if (this.statuses.has(sessionId) && deepValueEqual(this.statuses.get(sessionId), status)) return
    this.statuses.set(sessionId, status)
    this.core.emit()
  }

  forget(sessionId: string): boolean {
    return this.statuses.delete(sessionId)
  }
  clear(): void {
    this.statuses.clear()
  }
}
