/** How long a directory that was read may stay on show. Its holder makes and resets it. */
export interface DirectoryBudget {
  token: unknown
  owner: unknown
  expired: boolean
  retired: boolean
  retireScheduled: boolean
  wallUntil?: number
  monoUntil?: number
}

/** Either clock ends it: a changed wall clock must not keep a directory on show for ever. */
export function observeDirectoryBudgetExpiry(
  budget: DirectoryBudget,
  wallNow: number = Date.now(),
  monoNow: number = performance.now(),
): boolean {
  const { wallUntil, monoUntil } = budget
  if (!budget.expired && wallUntil !== undefined && monoUntil !== undefined) {
    budget.expired = wallNow >= wallUntil || monoNow >= monoUntil
  }
  return budget.expired
}

/** Tells once, after the current work, that the budget is over; a budget renewed meanwhile stays. */
export function scheduleDirectoryBudgetRetirement(
  budget: DirectoryBudget,
  retire: (token: unknown, owner: unknown) => void,
): void {
  if (!budget.expired || budget.retired || budget.retireScheduled) return
  const { token, owner } = budget
  budget.retireScheduled = true
  queueMicrotask(() => {
    if (budget.token !== token || budget.owner !== owner) return
    budget.retireScheduled = false
    if (budget.expired) retire(token, owner)
  })
}
