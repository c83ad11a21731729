/** The steps that divide an hour evenly. */
export const SUPPORTED_INTERVAL_MINUTES = [1, 2, 3, 4, 5, 6, 10, 12, 15, 20, 30] as const

const MINUTE_MS = 60_000

/** The timetable that fires every so many minutes; null when no timetable can say it. */
export function cronForIntervalMinutes(minutes: number): string | null {
  if (minutes === 1) return '* * * * *'
  if ((SUPPORTED_INTERVAL_MINUTES as readonly number[]).includes(minutes)) return `*/${minutes} * * * *`
  const hours = minutes / 60
  if (hours === 1) return '0 * * * *'
  return Number.isInteger(hours) && hours > 1 && hours <= 23 ? `0 */${hours} * * *` : null
}

/** What somebody typed as a number of minutes: null when that is no whole number above 0. */
export function readIntervalMinutes(text: string): number | null {
  const minutes = Number(text.trim() || Number.NaN)
  return Number.isSafeInteger(minutes) && minutes > 0 ? minutes : null
}

/** A stored interval as the field shows it; empty when the phone has no timetable for it. */
export function intervalMinutesText(intervalMs: unknown): string {
  const minutes = typeof intervalMs === 'number' ? intervalMs / MINUTE_MS : Number.NaN
  return Number.isInteger(minutes) && cronForIntervalMinutes(minutes) ? String(minutes) : ''
}

/** The interval that the timetable comes from, where one was typed that a timetable can say. */
export function usableInterval(text: string): { cronExpr: string; intervalMs: number } | null {
  const minutes = readIntervalMinutes(text)
  const cronExpr = minutes && cronForIntervalMinutes(minutes)
  return cronExpr ? { cronExpr, intervalMs: minutes * MINUTE_MS } : null
}
