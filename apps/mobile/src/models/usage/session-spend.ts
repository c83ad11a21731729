/*
 * Puts a task's cost, tokens and context use into one line. Each figure is read as zero when it is
 * missing, and a zero leaves its part out. If no part remains, the line says that there is no
 * usage and `available` is false.
 */
import { joinParts, presentationText, type TextSource } from '@/labels/presentation-text'
import { readNumber, type UnknownRecord } from '@/lib/read-record'
import { formatCompactNumber, formatPercent } from './number-texts'

export interface SessionSpendSummary {
  title: string
  detail: string
  available: boolean
}

const KEY = 'session.presentation.controls.spend'
/**
 * Unreadable and negative values become 0 too, so the checks below need only compare with 0.
 */
const above0 = (value: unknown) => Math.max(readNumber(value) ?? 0, 0)

function costText(dollars: number): string {
  // Smaller sums get more decimals: 12.4 gives "$12", 0.256 gives "$0.26" and 0.0042 gives
  // "$0.004". Zero would land here as well, but the caller leaves it out.
  if (dollars < 0.001) return '<$0.001'
  return `$${dollars.toFixed(dollars >= 10 ? 0 : dollars >= 0.01 ? 2 : 3)}`
}

/** What a task has cost so far, in one line. */
export function summarizeSessionSpend(totals: UnknownRecord | null, texts?: TextSource): SessionSpendSummary {
  const text = (name: string, fallback: string, values?: object) =>
    presentationText(texts, `${KEY}.${name}`, fallback, { ...values })
  const dollars = above0(totals?.totalCostUsd)
  const tokens = above0(totals?.totalTokenUsage)
  const cost = costText(dollars)
  const detail = joinParts([
    dollars > 0 && text('taskCost', `本任务 ${cost}`, { cost }),
    tokens > 0 && `${formatCompactNumber(tokens)} tokens`,
    contextPart(),
  ])
  return {
    title: text('title', 'Session spend'),
    detail: detail || text('unavailable', '暂无任务用量'),
    available: detail !== '',
  }

  function contextPart(): string | null {
    const held = above0(totals?.contextTokens)
    const size = above0(totals?.contextWindow)
    if (held === 0) return null
    const used = formatCompactNumber(held)
    // Without a known size there is nothing to take a share of, so only the tokens held are told.
    if (size === 0) return text('context', `上下文 ${used} tokens`, { used })
    // Capped, so that 210,000 held in a window of 200,000 reads as 100%.
    const share = Math.min((held / size) * 100, 100)
    // One decimal is kept below 10: 12,345 of 200,000 gives "12.3k / 200k · 6.2%".
    const percentage = share >= 10 ? `${Math.round(share)}%` : formatPercent(share)
    const total = formatCompactNumber(size)
    return text('contextWithLimit', `上下文 ${used} / ${total} · ${percentage}`, { used, total, percentage })
  }
}
