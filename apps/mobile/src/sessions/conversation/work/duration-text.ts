/**
 * Turns milliseconds into a short text such as "45s", "2m 5s" or "1d 3h 20m". From an hour on, the
 * seconds are dropped, and `formatLongDuration`, when given, writes the text from the parts.
 */
export interface DurationOptions {
  minimumSeconds?: number
  /** "2m 0s" rather than "2m". */
  alwaysShowRemainder?: boolean
  /** "2m 05s" rather than "2m 5s". */
  padRemainder?: boolean
  /** Words for an hour and more. */
  formatLongDuration?: (parts: { days: number; hours: string; minutes: string }) => string
}

export function formatDuration(
  ms: number,
  { minimumSeconds = 1, alwaysShowRemainder, padRemainder, formatLongDuration }: DurationOptions = {},
): string {
  // Rounding comes before the unit is chosen, so 59,600 ms gives 60 and reads "1m", not "60s". A
  // value that is not finite counts as 0 and is raised to the minimum.
  const total = Math.max(minimumSeconds, Math.round((Number.isFinite(ms) ? ms : 0) / 1_000))
  const written = (value: number) => (padRemainder ? String(value).padStart(2, '0') : String(value))
  if (total < 60) return `${total}s`
  if (total < 3_600) {
    const rest = total % 60
    const minutes = `${Math.floor(total / 60)}m`
    return rest === 0 && !alwaysShowRemainder ? minutes : `${minutes} ${written(rest)}s`
  }
  const days = Math.floor(total / 86_400)
  const wholeHours = Math.floor((total % 86_400) / 3_600)
  const hours = days > 0 ? written(wholeHours) : String(wholeHours)
  const minutes = written(Math.floor((total % 3_600) / 60))
  if (formatLongDuration) return formatLongDuration({ days, hours, minutes })
  return `${days > 0 ? `${days}d ` : ''}${hours}h ${minutes}m`
}
