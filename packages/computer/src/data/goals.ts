/*
 * Stores one goal for each session, or null, and closes an active goal when a turn is counted
 * against it.
 */
import type { GoalStatus } from 'tamber-shared/records'
import type { HostStore } from './store.ts'

const nameFor = (sessionId: string) => `goal ${sessionId}`

export const readGoal = (store: HostStore, sessionId: string) =>
  store.value<GoalStatus | null>(nameFor(sessionId), null)

export function writeGoal(store: HostStore, sessionId: string, goal: GoalStatus | null): GoalStatus | null {
  store.setValue(nameFor(sessionId), goal)
  return goal
}

/** A turn that came to its end has reached the goal, unless it cost too much. */
export function countGoalTurn(store: HostStore, sessionId: string, tokens: number, isDone: boolean): void {
  const goal = readGoal(store, sessionId)
  // Counting writes a status other than active, so a further turn changes nothing until an active
  // goal is written again.
  if (goal?.status !== 'active') return
  const tokensUsed = Number(goal.tokensUsed) + tokens
  // Reaching the budget exactly is still allowed: with 900 of 1000 used, 100 more can complete the
  // goal, while 101 makes it budgetLimited even if the turn is done.
  const isOverBudget = typeof goal.budgetTokens === 'number' && tokensUsed > goal.budgetTokens
  const status = isOverBudget ? 'budgetLimited' : isDone ? 'complete' : 'blocked'
  writeGoal(store, sessionId, { ...goal, status, tokensUsed, turnsUsed: Number(goal.turnsUsed) + 1 })
}
