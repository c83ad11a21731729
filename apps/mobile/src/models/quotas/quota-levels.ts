export type QuotaLevel = 'normal' | 'warn' | 'crit'

export const QUOTA_WARN_REMAINING_PERCENT = 30
export const QUOTA_CRIT_REMAINING_PERCENT = 10
const HOUR_MS = 3_600_000
const DAY_MS = 24 * HOUR_MS
/** How near a reset has to be before quota that it would waste is worth a word. */
export const QUOTA_RESET_WARN_MS = DAY_MS
export const QUOTA_RESET_CRIT_MS = 6 * HOUR_MS
/** Shorter windows come again before anybody could use them up on purpose. */
export const QUOTA_RESET_MIN_WINDOW_MS = DAY_MS

const RANKS: Record<QuotaLevel, number> = { normal: 0, warn: 1, crit: 2 }
const GRAVE = ['exceed', 'critical', 'reject', 'blocked', 'limit_reached']

export function quotaLevelFromRemaining(percent: number): QuotaLevel {
  if (!Number.isFinite(percent) || percent > QUOTA_WARN_REMAINING_PERCENT) return 'normal'
  return percent <= QUOTA_CRIT_REMAINING_PERCENT ? 'crit' : 'warn'
}

export const quotaLevelFromUsed = (percent: number): QuotaLevel => quotaLevelFromRemaining(100 - percent)

export function quotaLevelFromSeverity(severity: string | null | undefined): QuotaLevel {
  const text = severity?.trim().toLowerCase() ?? ''
  if (text === '' || text === 'normal') return 'normal'
  return GRAVE.some((word) => text.includes(word)) ? 'crit' : 'warn'
}

export const strongerQuotaLevel = (...levels: QuotaLevel[]): QuotaLevel =>
  levels.reduce((strongest, level) => (RANKS[level] > RANKS[strongest] ? level : strongest), 'normal')

/** Whether quota would be left over at the reset if it went on being used as fast as so far. */
export function willLeaveQuotaUnused(quota: { usedPercent: number; windowMs: number; leftMs: number }): boolean {
  const { usedPercent, windowMs, leftMs } = quota
  if (!(windowMs > QUOTA_RESET_MIN_WINDOW_MS && leftMs > 0 && leftMs < windowMs)) return false
  if (usedPercent <= 0) return true
  return usedPercent < 100 && usedPercent + (usedPercent / (windowMs - leftMs)) * leftMs < 100
}

/** Warns of quota that a near reset would waste, never of quota that runs out. */
export function resetTimeLevel(leftMs: number, wouldGoUnused: boolean): QuotaLevel {
  if (!wouldGoUnused || !Number.isFinite(leftMs) || leftMs <= 0 || leftMs > QUOTA_RESET_WARN_MS) return 'normal'
  return leftMs <= QUOTA_RESET_CRIT_MS ? 'crit' : 'warn'
}

export type QuotaTimeUnit = 'day' | 'hour' | 'minute' | 'second'
const UNITS: readonly [unit: QuotaTimeUnit, ms: number, letter: string][] = [
  ['day', DAY_MS, 'd'],
  ['hour', HOUR_MS, 'h'],
  ['minute', 60_000, 'm'],
  ['second', 1_000, 's'],
]
const letterOf = (unit: QuotaTimeUnit) => UNITS.find(([name]) => name === unit)?.[2] ?? ''

/** How long until a reset, in its largest unit: 3d, 5h. Null once it has passed, or when nobody knows. */
export function quotaCountdown(
  resetsAt: number | null | undefined,
  now: number,
  labelOf: (unit: QuotaTimeUnit) => string = letterOf,
  windowMinutes?: number | null,
): string | null {
  if (typeof resetsAt !== 'number' || !Number.isFinite(resetsAt) || resetsAt <= 0) return null
  const left = resetsAt * 1_000 - now
  if (left <= 0) return null
  // A clock that runs behind must not make a window longer than it is.
  const isBounded = typeof windowMinutes === 'number' && Number.isFinite(windowMinutes) && windowMinutes > 0
  const shown = isBounded ? Math.min(left, windowMinutes * 60_000) : left
  const [unit, ms] = UNITS.find(([, size]) => shown >= size) ?? (['second', 1_000] as const)
  return `${Math.max(1, Math.ceil(shown / ms))}${labelOf(unit)}`
}
