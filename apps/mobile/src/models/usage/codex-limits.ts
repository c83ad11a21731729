/*
 * Turns untyped rate-limit records into label and value rows for display. One path lists the plan,
 * each window's used and remaining share and a reached limit; the other tells whether the limits
 * can be set back. Both read field by field, so an unreadable value costs a row and not the whole
 * summary. Reset moments arrive in seconds, while the `now` that callers pass is in milliseconds,
 * so each comparison multiplies by 1,000 first.
 */
import {
  joinParts,
  presentationDate,
  presentationText,
  presentationTime,
  type TextSource,
} from '@/labels/presentation-text'
import { asRecord, readFitting, readMoment, readName, readNumber, type UnknownRecord } from '@/lib/read-record'
import type { UsageSummaryRow } from './context-usage'
import { formatPercent } from './number-texts'

const DAY_MINUTES = 1_440
const WEEK_MINUTES = 10_080

const textsOf = (texts?: TextSource) => (name: string, fallback: string, values?: Record<string, unknown>) =>
  presentationText(texts, `session.presentation.controls.rateLimit.${name}`, fallback, values)
/**
 * A type that contains "credits_depleted" does not count as a limit reached, so it gives neither a
 * status row nor a prompt to reset.
 */
const isLimitReached = (type: string | null) => type !== null && !type.includes('credits_depleted')

/** A day is told only when it is not today. */
function timeText(seconds: number | null, now: number, texts?: TextSource): string | null {
  // Zero is falsy, so it ends as null just like a missing moment.
  const moment = seconds && readMoment(seconds * 1_000)
  if (!moment) return null
  const date = new Date(moment)
  const time = presentationTime(texts, date)
  return date.toDateString() === new Date(now).toDateString() ? time : `${presentationDate(texts, date)} ${time}`
}

/**
 * The checks run from the longest span down: 10,080 minutes or more is a week, 2,880 gives 2 days,
 * 300 gives "5h" and 90 gives "90m".
 */
export function rateLimitWindowLabel(minutes: number | null, texts?: TextSource): string {
  const text = textsOf(texts)
  if (minutes === null || minutes <= 0) return text('window.default', '限额')
  if (minutes >= WEEK_MINUTES) return text('window.week', '周')
  const days = minutes / DAY_MINUTES
  // This must come before the hours, because whole days are whole hours too: 2,880 would otherwise
  // read "48h".
  if (Number.isInteger(days)) return text('window.days', `${days}天`, { count: days })
  return minutes % 60 === 0 ? `${minutes / 60}h` : `${Math.round(minutes)}m`
}

/**
 * Names a window by its reset; null falls back to the label made from its length.
 */
type WindowName = (resetsAt: number, minutes: number | null) => string | null

/** How much of an account is used up. Windows that are named after their reset are left out once it has passed. */
export function summarizeAccountRateLimits(
  limits: unknown,
  now: number,
  texts?: TextSource,
  nameOf?: WindowName,
): UsageSummaryRow[] {
  const record = asRecord(limits)
  const text = textsOf(texts)
  // An underscore counts as a word character, so it has to become a space before the capitals are
  // set: "pro_lite" gives "Pro Lite", not "Pro_lite".
  const plan = readName(record?.planType)?.replace(/[_-]+/g, ' ')
  const rows = plan
    ? [{ label: text('plan', '套餐'), value: plan.replace(/\b\w/g, (letter) => letter.toUpperCase()) }]
    : []
  for (const window of readFitting([record?.primary, record?.secondary], asRecord)) {
    const given = readNumber(window.usedPercent)
    if (given === null) continue
    // Clamping keeps both figures within 0 and 100: a given 104 reads as 100% used and 0% left.
    const used = Math.min(100, Math.max(0, given))
    const [left, spent] = [formatPercent(100 - used), formatPercent(used)]
    const [resetsAt, minutes] = [readNumber(window.resetsAt, Number.MIN_VALUE), readNumber(window.windowMinutes)]
    if (nameOf && resetsAt !== null && resetsAt * 1_000 <= now) continue
    // With `nameOf` the label is made from the reset, so the value leaves the time out.
    const time = nameOf ? null : timeText(resetsAt, now, texts)
    const value = joinParts([
      text('remaining', `剩余 ${left}`, { percent: left }),
      text('used', `已用 ${spent}`, { percent: spent }),
      time && text('resetsAt', `${time} 重置`, { time }),
    ])
    // Without a reset this is false, and the `||` below then takes the length label, as it does
    // for null or an empty name.
    const name = resetsAt !== null && nameOf?.(resetsAt, minutes)
    rows.push({ label: name || rateLimitWindowLabel(minutes, texts), value })
  }
  if (isLimitReached(readName(record?.rateLimitReachedType)))
    rows.push({ label: text('status', '状态'), value: text('reached', '已触发账号限额') })
  return rows
}

export interface CodexResetSummary {
  rows: UsageSummaryRow[]
  availableCount: number
  /** A limit is reached that a reset can lift. */
  shouldPrompt: boolean
  /**
   * Needs both a credit to spend and an offer; `shouldPrompt` is worked out apart from it, so
   * either can be true alone.
   */
  canReset: boolean
}

/** Whether the account's limits can be set back now, and how often. */
export function summarizeCodexRateLimitReset(state: UnknownRecord | null, now: number, texts?: TextSource) {
  if (!state) return null
  const text = textsOf(texts)
  const credits = asRecord(state.rateLimitResetCredits)
  const offer = asRecord(state.resetOffer)
  const account = asRecord(state.account)
  // Rounded down and kept from going negative: 2.7 gives 2, while -1 or a missing count gives 0.
  const availableCount = Math.max(0, Math.floor(readNumber(credits?.availableCount) ?? 0))
  // Only credits marked "available" count; one without a readable expiry adds nothing to the list.
  const expiries = readFitting(credits?.credits, asRecord).flatMap(({ status, expiresAt }) =>
    status === 'available' ? (readNumber(expiresAt, 1) ?? []) : [],
  )
  // The offer's own expiry wins over the credits' earliest. The length check matters, since
  // Math.min of nothing is Infinity.
  const expiresAt = readNumber(offer?.expiresAt) ?? (expiries.length > 0 ? Math.min(...expiries) : null)
  // Gives a list of one row or none, so that a missing value vanishes when it is spread.
  const row = (label: string, value: string | null) => (value ? [{ label, value }] : [])
  const summary: CodexResetSummary = {
    rows: [
      ...row(text('account', '账号'), readName(account?.email)),
      ...row('Workspace', readName(account?.accountId)),
      ...row(
        text('availableResets', '可用重置'),
        credits && text('resetCount', `${availableCount} 次`, { count: availableCount }),
      ),
      ...row(text('earliestExpiry', '最早过期'), timeText(expiresAt, now, texts)),
    ],
    availableCount,
    shouldPrompt: readFitting(
      [state.rateLimits, ...Object.values(asRecord(state.rateLimitsByLimitId) ?? {})],
      asRecord,
    ).some(isUsedUp),
    canReset: availableCount > 0 && offer !== null,
  }
  return summary
}

/**
 * A named type decides alone: with depleted credits this is false even if a window stands at 100.
 * The windows are looked at only when no type is named.
 */
function isUsedUp(limits: UnknownRecord): boolean {
  const reached = readName(limits.rateLimitReachedType)
  if (reached) return isLimitReached(reached)
  return [limits.primary, limits.secondary].some((window) => (readNumber(asRecord(window)?.usedPercent) ?? 0) >= 100)
}
