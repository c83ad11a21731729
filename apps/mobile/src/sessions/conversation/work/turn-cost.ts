/*
 * Reads from an assistant row what its turn cost, how many tokens it took, whether it completed
 * the turn and whether another model answered. Money is taken from a structured amount where there
 * is a positive one, else from a plain dollar figure. Rows of other roles yield nothing.
 */
import type { MessageRow } from 'tamber-shared/records'
import { normalizeRemoteMoney } from 'tamber-shared/remote-money'
import { asRecord, readName, readNumber } from '@/lib/read-record'
import type { NormalizedMessage, TurnCost } from '../messages/normalized-message'

/**
 * Zero and negative figures count as not reported.
 */
const positive = (value: unknown) => {
  const number = readNumber(value)
  return number !== null && number > 0 ? number : null
}

/** Older hosts report dollars beside the money, or in its place. */
export function projectTurnMoney(money: unknown, usd: unknown, isEstimate: boolean): TurnCost {
  const known = normalizeRemoteMoney(money)
  if (known && known.amount > 0) {
    // Either sign of an estimate is enough, and the money is then marked approximate as well.
    const estimated = isEstimate || known.kind === 'value-estimate'
    const turnMoney = estimated ? { ...known, approximate: true, kind: 'value-estimate' as const } : known
    return { turnMoney, ...(known.currency === 'USD' && { turnCostUsd: known.amount }) }
  }
  const amount = positive(usd)
  if (amount === null) return {}
  const kind = isEstimate ? 'value-estimate' : 'actual-cost'
  return { turnMoney: { amount, currency: 'USD', approximate: isEstimate, kind }, turnCostUsd: amount }
}

/** What a turn cost; the user's own share comes first. */
export function readTurnCost(row: MessageRow): TurnCost {
  const meta = row.role === 'assistant' ? asRecord(row.agentMeta) : null
  if (!meta) return {}
  const own = projectTurnMoney(meta.userTurnCost, meta.userTurnCostUsd, meta.userTurnCostIsEstimate === true)
  // Money comes wholly from one source. If the user's share holds no positive amount, the turn's
  // total replaces it together with its own estimate flag.
  const money = own.turnMoney
    ? own
    : projectTurnMoney(meta.turnCost, meta.turnCostUsd, meta.turnCostIsEstimate === true)
  const turnTotalTokens = positive(asRecord(meta.turnUsageDetails)?.totalTokens)
  return { ...(turnTotalTokens !== null && { turnTotalTokens }), ...money }
}

export function remoteMessageCompletesTurn(row: MessageRow, cost: TurnCost = readTurnCost(row)): boolean {
  const meta = asRecord(row.agentMeta)
  if (row.role !== 'assistant' || meta?.failedSamplingAttempt) return false
  // A positive cost or token count is proof enough without the explicit flag, but a failed
  // sampling attempt never completes a turn, whatever it reports.
  return meta?.turnCompleted === true || (cost.turnMoney?.amount ?? 0) > 0 || cost.turnTotalTokens !== undefined
}

/** The model that answered, when it is not the one that was chosen. */
export function readModelMismatch(row: MessageRow): Pick<NormalizedMessage, 'modelMismatch'> {
  const mismatch = row.role === 'assistant' ? asRecord(asRecord(row.agentMeta)?.modelMismatch) : null
  const selected = readName(mismatch?.selected)
  const actual = readName(mismatch?.actual)
  return selected && actual ? { modelMismatch: { selected, actual } } : {}
}
