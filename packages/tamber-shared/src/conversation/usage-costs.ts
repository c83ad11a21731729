/*
 * Turns loosely typed message metadata into cost rows and money totals. `messageUsageCostRows`
 * chooses by role: a user message yields media costs, an assistant message turn costs, other roles
 * nothing. Both branches take the detailed rows first and then add what a given total holds beyond
 * them, so the same cost is not told twice. Sums are made within one currency, without conversion.
 * The functions share no state, and their rows can go on to `groupUsageCostRows` or
 * `usageCostTotals`.
 */
import { asRecord, readFitting, readNumber, readOneOf, readText, type UnknownRecord } from '../read-record.ts'
import { normalizeRemoteMoney, type RemoteMoney, totalsByCurrency } from '../remote-money.ts'

/** Less is a rest of binary fractions. */
const LEAST_REST = 1e-9

/** Who bills a cost. */
export interface UsageBillingSource {
  providerId?: string
  providerName?: string
  billingSource?: 'subscription' | 'zephyn-ai' | 'provider' | 'unknown'
}
export interface UsageCostRow extends UsageBillingSource {
  /** Empty when nobody knows. */
  model: string
  category: 'conversation' | 'additional'
  money: RemoteMoney
}

export function normalizeUsageBillingSource(value: unknown): UsageBillingSource {
  const record = asRecord(value)
  const providerId = readText(record?.providerId)
  const providerName = readText(record?.providerName)
  const billingSource = readOneOf(record?.billingSource, ['subscription', 'zephyn-ai', 'provider', 'unknown'])
  return {
    ...(providerId !== null && { providerId }),
    ...(providerName !== null && { providerName }),
    ...(billingSource !== null && { billingSource }),
  }
}

export function normalizeUsageCostMoney(value: unknown): RemoteMoney | null {
  const record = asRecord(value)
  // An estimate is approximate by nature, so its kind overrides a flag that is false or absent.
  const approximate = record?.approximate === true || record?.kind === 'value-estimate'
  return normalizeRemoteMoney(record && { ...record, approximate })
}

export const normalizeUsageCostRows = (value: unknown): UsageCostRow[] => readFitting(value, readCostRow)

function readCostRow(value: unknown): UsageCostRow | null {
  const record = asRecord(value)
  const money = normalizeUsageCostMoney(record?.money)
  const model = readText(record?.model)
  const category = readOneOf(record?.category, ['conversation', 'additional'])
  // The model is compared with null because an empty name is a valid value here, meaning unknown;
  // a truthiness test would drop such rows.
  return money && model !== null && category ? { ...normalizeUsageBillingSource(record), model, category, money } : null
}

export const usageCostTotals = (rows: readonly Pick<UsageCostRow, 'money'>[]): RemoteMoney[] =>
  totalsByCurrency(rows.map(({ money }) => money))

/** What of a total went into the conversation itself, beside pictures and the like. */
export function splitUsageCost(total: RemoteMoney, additional: unknown) {
  const extras = readFitting(additional, normalizeUsageCostMoney)
  // Extras in another currency do not reduce the total, and extras above it leave 0 rather than a
  // negative amount.
  const amount = Math.max(0, total.amount - sumOf(extras, total.currency))
  return { conversation: { ...total, amount }, additional: extras }
}

const sumOf = (amounts: readonly RemoteMoney[], currency: string): number =>
  amounts.reduce((sum, money) => (money.currency === currency ? sum + money.amount : sum), 0)

/** One row for what differs in nothing but its amount. */
export function groupUsageCostRows(rows: readonly UsageCostRow[]): UsageCostRow[] {
  const groups = new Map<string, UsageCostRow>()
  for (const row of rows) {
    const { category, model, providerId, providerName, billingSource, money } = row
    const { currency, kind, approximate } = money
    const alike = [category, model, providerId, providerName, billingSource, currency, kind, approximate]
    // A JSON array keeps the borders between parts, so `a`, `bc` and `ab`, `c` give different
    // keys. An absent part holds its place as null.
    const key = JSON.stringify(alike.map((part) => part ?? null))
    const first = groups.get(key)
    // Builds a new row instead of adding to the first one, which still belongs to the caller. The
    // map keeps the place of the first row of each group, so the order of first appearance
    // survives.
    groups.set(key, first ? { ...first, money: { ...money, amount: first.money.amount + money.amount } } : row)
  }
  return [...groups.values()]
}

const modelCostsOf = (details: unknown): UnknownRecord[] => readFitting(asRecord(details)?.perModelCost, asRecord)

/** What a charged turn used beside that of subscriptions. */
export function supplementalConversationEstimates(metadata: unknown): RemoteMoney[] {
  const meta = asRecord(metadata)
  const isEstimate =
    meta?.turnCostIsEstimate === true || normalizeUsageCostMoney(meta?.turnCost)?.kind === 'value-estimate'
  // When the turn's own cost is an estimate, there is no charge for these amounts to stand beside.
  if (isEstimate) return []
  // The empty array makes `flatMap` drop a cost whose money cannot be read.
  const costs = modelCostsOf(meta?.turnUsageDetails).flatMap(({ money }) => normalizeUsageCostMoney(money) ?? [])
  return totalsByCurrency(costs.filter(({ kind }) => kind === 'value-estimate'))
}

/** What a message cost, by model and by who bills it. */
export function messageUsageCostRows(metadata: unknown, role: string): UsageCostRow[] {
  const meta = asRecord(metadata) ?? {}
  if (role === 'user') return mediaCostRows(meta)
  return role === 'assistant' ? turnCostRows(meta) : []
}

function mediaCostRows(meta: UnknownRecord): UsageCostRow[] {
  const rows = normalizeUsageCostRows(meta.mediaCostDetails)
  for (const money of readFitting(meta.mediaCosts, normalizeUsageCostMoney)) {
    // Taken anew on each pass, since rows pushed earlier count too. An entry is thus treated as
    // the total of its currency: with 0.30 USD in the details, 0.50 USD here adds one row of 0.20.
    const told = rows.map((row) => row.money)
    const amount = money.amount - sumOf(told, money.currency)
    if (amount > LEAST_REST)
      rows.push({ model: '', category: 'additional', billingSource: 'zephyn-ai', money: { ...money, amount } })
  }
  return rows
}

function turnCostRows(meta: UnknownRecord): UsageCostRow[] {
  const isEstimate = meta.turnCostIsEstimate === true
  const kind = isEstimate ? 'value-estimate' : 'actual-cost'
  const inDollars = (amount: unknown) => normalizeUsageCostMoney({ amount, currency: 'USD', kind })
  const turnSource = normalizeUsageBillingSource(meta.turnUsageDetails)
  const rows = modelCostsOf(meta.turnUsageDetails).flatMap((cost): UsageCostRow[] => {
    // A full money record wins; the bare number is the fallback and is read as dollars of the
    // turn's kind.
    const money = normalizeUsageCostMoney(cost.money) ?? inDollars(cost.costUsd)
    const model = readText(cost.model)
    if (!money || model === null) return []
    const own = normalizeUsageBillingSource(cost)
    // Billed by somebody else, it is on another account than the turn.
    const isElsewhere = cost.billingSource && cost.billingSource !== turnSource.billingSource
    // The order of the spreads matters: what the cost says of itself replaces what it takes from
    // the turn. A cost that names no billing source inherits the turn's.
    return [{ ...(!isElsewhere && turnSource), ...own, model, category: 'conversation', money }]
  })
  // The same preference applies to the total. A `turnCostUsd` of 0 counts as no total, so a free
  // turn gets no row of its own.
  const given =
    normalizeUsageCostMoney(meta.turnCost) ??
    (readNumber(meta.turnCostUsd, Number.MIN_VALUE) === null ? null : inDollars(meta.turnCostUsd))
  if (!given) return rows
  // The flag on the turn outranks the kind in the money record, which keeps the total comparable
  // with the rows below.
  const total = isEstimate ? { ...given, approximate: true, kind: 'value-estimate' as const } : given
  // Only rows of the total's own kind explain it: a value estimate of 1.00 takes nothing off an
  // actual charge of 1.00.
  const alike = rows.map(({ money }) => money).filter((money) => money.kind === total.kind)
  const amount = total.amount - sumOf(alike, total.currency)
  // Covers an exact match, rows that exceed the total and rounding residue: 0.8 - (0.1 + 0.7)
  // comes to about 1e-16, which must not become a row.
  if (amount <= LEAST_REST) return rows
  // The turn's model is named only when there are no model rows; beside them, nothing says which
  // model caused the remainder.
  const model = rows.length > 0 ? '' : (readText(asRecord(meta.turnUsageDetails)?.model) ?? '')
  return [...rows, { ...turnSource, model, category: 'conversation', money: { ...total, amount } }]
}
