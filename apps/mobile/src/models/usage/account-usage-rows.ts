/*
 * Turns an account's usage report into rows of label, value and warning level: quota windows
 * first, then credits, then sums of money. Each kind has its own builder, and `accountUsageRows`
 * sets their order and yields no rows without a report. Reset times are in seconds while `now` is
 * in milliseconds, so they must be scaled before they are compared.
 */
import type { Translate } from '@/i18n/translator'
import { type QuotaLevel, quotaCountdown, quotaLevelFromRemaining } from '../quotas/quota-levels'
import type {
  AccountUsageAmount,
  AccountUsageCredits,
  AccountUsageRow,
  AccountUsageWindow,
  SessionMenuAccountUsage,
} from './account-usage'
import { formatSessionUsageMoney } from './usage-money'

/**
 * 7 × 24 × 60.
 */
const WEEK_MINUTES = 10_080

/** How long until a reset, in the user's language. */
export const formatQuotaResetCountdown = (
  resetsAt: number | null,
  now: number,
  t: Translate,
  windowMinutes: number | null,
): string | null => quotaCountdown(resetsAt, now, (unit) => t(`models.unified.timeUnit.${unit}`), windowMinutes)

/** What is left of an account, line by line. */
export function accountUsageRows(
  usage: SessionMenuAccountUsage | null | undefined,
  t: Translate,
  locale: string,
  now = Date.now(),
): AccountUsageRow[] {
  if (!usage) return []
  const { windows, credits, amounts, source } = usage
  return [
    ...windows.map((window) => windowRow(window, source === 'xai', t, now)),
    ...(credits ? [creditsRow(credits, t, locale)] : []),
    ...amounts.map((amount) => amountRow(amount, t)),
  ]
}

function windowRow(window: AccountUsageWindow, isXai: boolean, t: Translate, now: number): AccountUsageRow {
  const { minutes, resetsAt, modelLabel, remainingPercent } = window
  // The countdown names the window; without one its length does. For `xai` the length is withheld
  // from the countdown, yet still serves as the fallback.
  const label = formatQuotaResetCountdown(resetsAt, now, t, isXai ? null : minutes) ?? lengthLabel(minutes, t)
  // Once the reset has passed, the percentage belongs to a window that is over. The row then
  // awaits new figures at level `normal`, even if 4 percent were left.
  const isPast = resetsAt !== null && resetsAt * 1_000 <= now
  // Rounding touches the text alone: 4.6 reads as 5, but the level is judged from 4.6.
  return {
    label: modelLabel ? `${modelLabel} · ${label}` : label,
    value: isPast
      ? t('session.menu.usage.awaitingRefresh')
      : t('session.menu.usage.remaining', { percent: Math.round(remainingPercent) }),
    level: isPast ? 'normal' : quotaLevelFromRemaining(remainingPercent),
  }
}

function lengthLabel(minutes: number | null, t: Translate): string {
  if (!minutes) return t('session.menu.usage.quota')
  if (minutes === WEEK_MINUTES) return t('session.menu.usage.week')
  const hours = minutes / 60
  // 300 minutes become 5 hours; 90 would be 1.5 hours and so stay minutes.
  return Number.isInteger(hours)
    ? t('session.menu.usage.hours', { count: hours })
    : t('session.menu.usage.minutes', { count: minutes })
}

const CREDIT_STATUS = {
  unlimited: 'creditsUnlimited',
  depleted: 'creditsDepleted',
  available: 'creditsAvailable',
}

function creditsRow({ balance, status }: AccountUsageCredits, t: Translate, locale: string): AccountUsageRow {
  const digits = { minimumFractionDigits: 2, maximumFractionDigits: 2 }
  // Tested against null, so a balance of 0 is still shown.
  const left = balance !== null && { credits: balance.toLocaleString(locale, digits) }
  const parts = [
    left && t('session.menu.usage.creditsRemaining', left),
    status && t(`session.menu.usage.${CREDIT_STATUS[status]}`),
  ]
  return {
    label: t('session.menu.usage.credits'),
    value: parts.filter(Boolean).join(' · '),
    level: status === 'depleted' ? 'crit' : 'normal',
  }
}

function amountRow({ id, amount, limit, currency }: AccountUsageAmount, t: Translate): AccountUsageRow {
  const money = (value: number) =>
    formatSessionUsageMoney({ amount: value, currency, approximate: false, kind: 'actual-cost' })
  return {
    label: t(`session.menu.usage.${id}`),
    value: limit === undefined ? money(amount) : `${money(amount)} / ${money(limit)}`,
    level: amountLevel(),
  }
  function amountLevel(): QuotaLevel {
    // A balance is what is left, so zero or less is critical without any limit.
    if (id === 'balance') return amount <= 0 ? 'crit' : 'normal'
    // Other amounts are what was spent: 8 of 10 leaves 20 percent. A missing or zero limit gives
    // `normal` and avoids a division by zero.
    return limit && limit > 0 ? quotaLevelFromRemaining(((limit - amount) / limit) * 100) : 'normal'
  }
}
