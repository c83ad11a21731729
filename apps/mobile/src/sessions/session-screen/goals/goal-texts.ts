/*
 * Turns the raw status and stop reason of a goal into translated words for the goal view.
 */
import { i18n } from '@/i18n/i18n'

/**
 * Both reasons are matched by exact equality, so a different wording would be shown raw.
 */
export const GOAL_OVERLOAD_LAST_REASON = 'model service at capacity'
export const GOAL_TOOL_LOOP_LAST_REASON = 'tool_use_loop_detected'

/**
 * A status outside this list gets no label, which keeps unknown translation keys from being looked
 * up.
 */
const STATUSES = ['active', 'paused', 'blocked', 'complete', 'budgetLimited', 'usageLimited']
const text = (key: string) => i18n.t(`interaction.contextSheet.${key}`)

export function goalStatusLabel(status: string, lastReason?: string | null): string | undefined {
  // 'usageLimited' with the overload reason reads as limited capacity; with another reason it
  // keeps its own label.
  if (status === 'usageLimited' && lastReason === GOAL_OVERLOAD_LAST_REASON) return text('goalStatus.capacityLimited')
  return STATUSES.includes(status) ? text(`goalStatus.${status}`) : undefined
}

/** Why the goal last stopped, in words. */
export function goalReasonText(reason: string | null | undefined): string | null {
  if (reason === GOAL_OVERLOAD_LAST_REASON) return text('goalCapacityHint')
  if (reason === GOAL_TOOL_LOOP_LAST_REASON) return i18n.t('session.tail.toolUseLoopDetected')
  return reason || null
}
