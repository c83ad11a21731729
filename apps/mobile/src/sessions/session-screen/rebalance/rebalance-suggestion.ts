/*
 * Turns an unknown reply into a suggestion that can be shown, or into null when any part doesn't
 * fit, and puts an accepted one into a sentence. The parser settles the ranges, so the wording can
 * rely on them.
 */
import { i18n } from '@/i18n/i18n'
import { asRecord, matches, readNumber, readOneOf, readTrimmed } from '@/lib/read-record'
import { formatLocalizedSeconds } from '../../conversation-view/localized-duration'

const LONGEST_LABEL = 259
const LONGEST_WINDOW_MS = 31 * 86_400_000

/** Another account of the task's group, since the present one runs low. */
export interface MobileRebalanceSuggestion {
  /** "auto": its owner wants it without being asked. */
  kind: 'ask' | 'auto'
  memberKey: string
  label: string
  quota: { usedPercent: number; resetAtMs: number | null; windowMs: number }
}

export function parseMobileRebalanceSuggestion(value: unknown): MobileRebalanceSuggestion | null {
  const record = asRecord(value)
  const quota = asRecord(record?.quota)
  const kind = readOneOf(record?.kind, ['ask', 'auto'])
  const label = readTrimmed(record?.label)
  const usedPercent = readNumber(quota?.usedPercent)
  // Number.MIN_VALUE as the lower bound means more than zero. The upper bound is 2,678,400,000 ms;
  // one more is refused.
  const windowMs = readNumber(quota?.windowMs, Number.MIN_VALUE, LONGEST_WINDOW_MS)
  // An explicit null says that no reset is known and is accepted; a missing field makes the whole
  // suggestion invalid.
  const resetAtMs = quota?.resetAtMs === null ? null : readNumber(quota?.resetAtMs, Number.MIN_VALUE)
  const isWhole =
    kind &&
    matches(/^[A-Za-z0-9_.:-]{1,300}$/, record?.memberKey) &&
    label &&
    label.length <= LONGEST_LABEL &&
    // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what the test is for
    !/[\u0000-\u001f\u007f]/.test(label) &&
    usedPercent !== null &&
    windowMs !== null &&
    (resetAtMs !== null || quota?.resetAtMs === null)
  if (!isWhole) return null
  // Usage out of range is clamped, not refused: 130 becomes 100 and -20 becomes 0.
  const used = Math.min(100, Math.max(0, usedPercent))
  return { kind, memberKey: record?.memberKey as string, label, quota: { usedPercent: used, resetAtMs, windowMs } }
}

/** What the other account still has, and until when. */
export function describeMobileRebalance({ label, quota }: MobileRebalanceSuggestion, now = Date.now()): string {
  const text = (key: string, values: Record<string, unknown>) =>
    i18n.t(`session.providerGroupRebalance.${key}`, { ...values })
  // 87.5 used leaves 12.5, which is rounded to 13.
  const left = Math.max(0, Math.round(100 - quota.usedPercent))
  // Rounded up, so 30 seconds count as one minute. A reset that has passed gives zero or less, and
  // the sentence then names no time.
  const minutes = quota.resetAtMs === null ? 0 : Math.ceil((quota.resetAtMs - now) / 60_000)
  const quotaText =
    minutes > 0 ? text('quotaReset', { left, reset: formatLocalizedSeconds(minutes * 60) }) : text('quota', { left })
  return text('body', { label, quota: quotaText })
}
