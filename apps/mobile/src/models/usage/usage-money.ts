import type { OpenRecord } from 'tamber-shared/records'
import { normalizeRemoteMoney, type RemoteMoney, totalsByCurrency } from 'tamber-shared/remote-money'
import { remoteMoneySymbol } from '@/labels/tasks/remote-money'
import { readNumber } from '@/lib/read-record'

/** To the cent; an estimate says that it is one. */
export function formatSessionUsageMoney({ amount, currency, approximate, kind }: RemoteMoney): string {
  const symbol = remoteMoneySymbol(currency)
  const text = amount > 0 && amount < 0.01 ? `<${symbol}0.01` : `${symbol}${amount.toFixed(2)}`
  return approximate || kind === 'value-estimate' ? `≈ ${text}` : text
}

export interface SessionUsageAmounts {
  /** What was charged. */
  actual: RemoteMoney | null
  /** What the work would have cost where a subscription paid for it. */
  estimate: RemoteMoney | null
  /** Null when there is nothing to sum, or no common currency. */
  total: RemoteMoney | null
  /** The total holds both. */
  mixed: boolean
}

export function sessionUsageAmounts(usage: OpenRecord, estimate: RemoteMoney | null): SessionUsageAmounts {
  const usd = readNumber(usage.totalCostUsd, 0)
  const reported =
    normalizeRemoteMoney(usage.totalMoney) ??
    (usd === null ? null : { amount: usd, currency: 'USD', approximate: false, kind: 'actual-cost' })
  // A computer whose total is an estimate already would have the same worth counted twice.
  const actual = estimate && reported?.kind === 'value-estimate' ? null : reported
  const counted = [actual, estimate].filter((money): money is RemoteMoney => money !== null && money.amount > 0)
  const totals = totalsByCurrency(counted)
  return { actual, estimate, total: totals.length === 1 ? (totals[0] ?? null) : null, mixed: counted.length === 2 }
}
