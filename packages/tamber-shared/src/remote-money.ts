import { asRecord, readFlag, readNumber, readOneOf } from './read-record.ts'

/** What a computer says that a turn or a session cost. */
export interface RemoteMoney {
  amount: number
  currency: 'CNY' | 'USD'
  approximate: boolean
  kind: 'actual-cost' | 'value-estimate'
}

export function normalizeRemoteMoney(value: unknown): RemoteMoney | null {
  const record = asRecord(value)
  const amount = readNumber(record?.amount, 0)
  const currency = readOneOf(record?.currency, ['CNY', 'USD'])
  const approximate = readFlag(record?.approximate)
  const kind = readOneOf(record?.kind, ['actual-cost', 'value-estimate'])
  return amount === null || !currency || approximate === null || !kind ? null : { amount, currency, approximate, kind }
}

/** One amount for each currency, in the order in which they come: two currencies have no sum. */
export function totalsByCurrency(amounts: readonly RemoteMoney[]): RemoteMoney[] {
  const totals = new Map<RemoteMoney['currency'], RemoteMoney>()
  for (const money of amounts) {
    const sum = totals.get(money.currency)
    totals.set(money.currency, sum ? sumOf(sum, money) : { ...money })
  }
  return [...totals.values()]
}

/** A sum is only as certain as its least certain part. */
function sumOf(a: RemoteMoney, b: RemoteMoney): RemoteMoney {
  const isEstimate = a.kind === 'value-estimate' || b.kind === 'value-estimate'
  return {
    amount: a.amount + b.amount,
    currency: a.currency,
    approximate: a.approximate || b.approximate || isEstimate,
    kind: isEstimate ? 'value-estimate' : 'actual-cost',
  }
}
