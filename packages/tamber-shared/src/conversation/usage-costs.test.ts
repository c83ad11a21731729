/*
 * Pins how message metadata becomes cost rows: what the details cover is not told again from the
 * total, and currencies and kinds stay apart. The helpers build amounts and flatten rows into
 * short strings for comparison.
 */
import { expect, test } from 'vitest'
import {
  groupUsageCostRows,
  messageUsageCostRows,
  splitUsageCost,
  supplementalConversationEstimates,
} from './usage-costs.ts'

const usd = (amount: number, kind = 'actual-cost') => ({ amount, currency: 'USD', kind, approximate: false })
const yuan = (amount: number) => ({ ...usd(amount), currency: 'CNY' })
/**
 * Two decimals hide binary residue, as 1 - 0.7 is not exactly 0.3; an empty model or absent
 * provider drops out of the string.
 */
const told = (metadata: object, role = 'assistant') =>
  messageUsageCostRows(metadata, role).map(({ model, providerId, money }) =>
    [model, providerId, `${money.amount.toFixed(2)} ${money.currency} ${money.kind}`].filter(Boolean).join(' · '),
  )

test.each([
  [
    'dollars of an older computer',
    { turnCostUsd: 0.42, turnUsageDetails: { model: 'm' } },
    ['m · 0.42 USD actual-cost'],
  ],
  ['nothing', { turnCostUsd: 0 }, []],
  [
    'a rest that no model accounts for',
    { turnCost: usd(1), turnUsageDetails: { perModelCost: [{ model: 'm', money: usd(0.7) }] } },
    ['m · 0.70 USD actual-cost', '0.30 USD actual-cost'],
  ],
  [
    'an estimate beside what was charged',
    { turnCost: usd(1), turnUsageDetails: { perModelCost: [{ model: 'm', money: usd(1, 'value-estimate') }] } },
    ['m · 1.00 USD value-estimate', '1.00 USD actual-cost'],
  ],
  [
    'a model that somebody else bills',
    {
      turnUsageDetails: {
        ...{ providerId: 'p', billingSource: 'provider' },
        perModelCost: [
          { model: 'a', costUsd: 1 },
          { model: 'b', costUsd: 1, billingSource: 'subscription' },
        ],
      },
    },
    ['a · p · 1.00 USD actual-cost', 'b · 1.00 USD actual-cost'],
  ],
])('a turn with %s', (_, metadata, rows) => expect(told(metadata)).toEqual(rows))

test('pictures are told once, by currency', () => {
  const detail = { model: 'painter', category: 'additional', money: usd(0.3) }
  // The negative amount and the text are unreadable as costs and leave no row.
  const mediaCosts = [usd(0.3), yuan(2), usd(-1), 'odd']
  expect(told({ mediaCosts }, 'user')).toEqual(['0.30 USD actual-cost', '2.00 CNY actual-cost'])
  // The detail uses up the 0.30 dollars, so only the yuan still need a row.
  expect(told({ mediaCosts, mediaCostDetails: [detail] }, 'user')).toEqual([
    'painter · 0.30 USD actual-cost',
    '2.00 CNY actual-cost',
  ])
  const total = { ...usd(2), currency: 'USD', kind: 'actual-cost' } as const
  // Only the dollars are subtracted: 2 - 0.5 = 1.5, whatever the yuan amount to.
  expect(splitUsageCost(total, [usd(0.5), yuan(1)]).conversation.amount).toBe(1.5)
  // Extras above the total would give 2 - 3 = -1, which is raised to 0.
  expect(splitUsageCost(total, [usd(3)]).conversation.amount).toBe(0)
})

test('what subscriptions paid for in a charged turn is told beside it, what is alike together', () => {
  const costs = [usd(1), usd(2, 'value-estimate'), usd(3, 'value-estimate')]
  const turnUsageDetails = { perModelCost: costs.map((money) => ({ model: 'm', money })) }
  // The estimates add up to 2 + 3 = 5; the charged dollar is left out.
  expect(supplementalConversationEstimates({ turnCost: usd(1), turnUsageDetails })).toMatchObject([{ amount: 5 }])
  expect(supplementalConversationEstimates({ turnCostIsEstimate: true, turnUsageDetails })).toEqual([])
  // Without a turn cost there is no remainder row, so grouping sees just the three model rows and
  // merges the two estimates.
  const rows = groupUsageCostRows(messageUsageCostRows({ turnUsageDetails }, 'assistant'))
  expect(rows.map(({ money }) => money.amount)).toEqual([1, 5])
})
