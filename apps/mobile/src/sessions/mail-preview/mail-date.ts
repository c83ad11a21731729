/**
 * Turns the date in a mail's head into a moment, and that into a short text in the reader's
 * language. The strict header pattern is tried first, then the platform's own parser; if both
 * fail, formatting gives the text back unchanged. A month's place in this list is the zero-based
 * number that `Date.UTC` wants.
 */
const MONTHS = 'jan feb mar apr may jun jul aug sep oct nov dec'.split(' ')
/**
 * Hours ahead of UTC, by small-letter name; a name that is not listed leaves the header path.
 */
const ZONES: Record<string, number> = {
  ...{ ut: 0, gmt: 0, utc: 0, z: 0, est: -5, edt: -4, cst: -6, cdt: -5, mst: -7, mdt: -6, pst: -8, pdt: -7 },
}
const HEADER =
  /^\s*(?:[a-z]{3},\s+)?(\d{1,2})\s+([a-z]{3,})\s+(\d{4})\s+(\d{1,2}):(\d{2})(?::(\d{2}))?\s*(?:([+-])(\d{2})(\d{2})|([a-z]{1,3}))?\s*(?:\(.*\))?\s*$/i

/** The moment that the head of a mail names; null when it names none. */
export function parseMailDate(text: string): number | null {
  const parts = HEADER.exec(text)
  // Three letters decide, so "October" is read as "oct" and gives 9. Without a match the lookup
  // yields -1.
  const month = MONTHS.indexOf(parts?.[2]?.slice(0, 3).toLowerCase() ?? '')
  const [, day, , year, hour, minute, second = '0', sign, zoneHours, zoneMinutes, zoneName = 'utc'] = parts ?? []
  const hours = ZONES[zoneName.toLowerCase()]
  if (parts && month >= 0 && (sign || hours !== undefined)) {
    // In minutes, with the sign over both parts: +1300 is 780, so 09:12 on the 26th becomes 20:12
    // UTC on the 25th. A numeric zone wins over a named one, and without either it is UTC.
    const offset = sign ? (Number(zoneHours) * 60 + Number(zoneMinutes)) * (sign === '-' ? -1 : 1) : (hours ?? 0) * 60
    const utc = Date.UTC(Number(year), month, Number(day), Number(hour), Number(minute), Number(second))
    if (!Number.isNaN(utc)) return utc - offset * 60_000
  }
  const time = text.trim() ? Date.parse(text) : Number.NaN
  return Number.isNaN(time) ? null : time
}

/** As short as it can be and still be told apart; what can't be read stands as it came. */
export function formatMailDate(text: string, locale: string, now = Date.now()): string {
  const time = parseMailDate(text)
  if (time === null) return text
  const date = new Date(time)
  const today = new Date(now)
  // Both are compared in the phone's own time zone, not in that of the mail.
  const isToday = date.toDateString() === today.toDateString()
  const isThisYear = date.getFullYear() === today.getFullYear()
  const clock = { hour: '2-digit', minute: '2-digit' } as const
  const day = { month: 'short', day: 'numeric', ...(!isThisYear && { year: 'numeric' }) } as const
  try {
    // An unusable locale tag makes `Intl` throw, and then the raw text is shown.
    return new Intl.DateTimeFormat(locale, isToday ? clock : { ...day, ...clock }).format(date)
  } catch {
    return text
  }
}
