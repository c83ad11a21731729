/*
 * Settles what a session cost and shortens money and token figures for display. A host's
 * structured total is preferred over its plain dollar number, and the resulting amount and
 * currency are what the money formatter takes; token counts share only the rounding helper.
 */
import { normalizeRemoteMoney, type RemoteMoney } from 'tamber-shared/remote-money'
import { readNumber } from '@/lib/read-record'

export const remoteMoneySymbol = (currency: unknown) => (currency === 'CNY' ? '¥' : '$')

/** Older hosts report a number of dollars only. */
export function resolveSessionTotalMoney(session: {
  totalMoney?: unknown
  totalCostUsd?: unknown
}): RemoteMoney | null {
  const total = normalizeRemoteMoney(session.totalMoney)
  // A total of zero does not count, so the dollar number still gets its chance.
  if (total && total.amount > 0) return total
  const amount = readNumber(session.totalCostUsd)
  return amount && amount > 0 ? { amount, currency: 'USD', approximate: false, kind: 'actual-cost' } : null
}

/** Halves go up, also those that binary fractions hold a little too low. */
function fixed(value: number, decimals: 1 | 2): string {
  const scale = 10 ** decimals
  // 1.005 * 100 gives 100.49999999999999; the tiny factor lifts it past 100.5, so the result is
  // "1.01".
  return (Math.round(value * scale * (1 + Number.EPSILON)) / scale).toFixed(decimals)
}

export function formatRemoteMoney({ amount, currency }: Pick<RemoteMoney, 'amount' | 'currency'>): string {
  const symbol = remoteMoneySymbol(currency)
  if (amount >= 10) return `${symbol}${Math.round(amount)}`
  return amount >= 0.01 ? `${symbol}${fixed(amount, 2)}` : `<${symbol}0.01`
}

const TOKEN_UNITS = [
  [1_000, 'k'],
  [1_000_000, 'M'],
  [1_000_000_000, 'B'],
] as const

export function formatCompactTokens(count: number): string {
  if (count < 1_000) return String(count)
  // The limit is 999.95 because one decimal would round beyond it to "1000.0k": 999,949 gives
  // "999.9k", 999,950 gives "1.0M". Counts too large for every unit stay in "B".
  const [size, letter] = TOKEN_UNITS.find(([unit]) => count / unit < 999.95) ?? TOKEN_UNITS[2]
  return `${fixed(count / size, 1)}${letter}`
}
