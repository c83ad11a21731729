import { splitUsageCost, usageCostTotals } from 'tamber-shared/conversation/usage-costs'
import type { OpenRecord } from 'tamber-shared/records'
import type { RemoteMoney } from 'tamber-shared/remote-money'
import { formatSessionUsageMoney, sessionUsageAmounts } from '@/models/usage/usage-money'
import type { SessionMenuUsage } from './use-session-menu-usage'

/** What a task has cost: one sum for each currency, none when nothing is known. */
export function taskCosts(session: OpenRecord, { estimate, costBreakdown }: SessionMenuUsage): RemoteMoney[] {
  if (costBreakdown?.length) return usageCostTotals(costBreakdown)
  const { actual, estimate: worth, total } = sessionUsageAmounts(session, estimate)
  return total ? [total] : [actual, worth].filter((money): money is RemoteMoney => (money?.amount ?? 0) > 0)
}

export const costText = (costs: readonly RemoteMoney[]): string => costs.map(formatSessionUsageMoney).join(' · ')

/** What went into the conversation itself, and what into pictures and the like; null where that is all one. */
export function costParts(costs: readonly RemoteMoney[], { costBreakdown }: SessionMenuUsage) {
  const extras = usageCostTotals((costBreakdown ?? []).filter(({ category }) => category === 'additional'))
  if (extras.length === 0) return null
  const conversation = costs.map((total) => splitUsageCost(total, extras).conversation)
  return { conversation: conversation.filter(({ amount }) => amount > 0), additional: extras }
}
