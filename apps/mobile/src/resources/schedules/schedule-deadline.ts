const MINUTE_FORM = /^\d{4}-\d{2}-\d{2}T\d{2}:\d{2}$/

const twoDigits = (value: number) => String(value).padStart(2, '0')

/** The minute in local time, as "2026-03-09T17:05"; empty for none. */
export function formatScheduleDeadline(value: number | string | null | undefined): string {
  const isCount = typeof value === 'string' && /^\d+$/.test(value)
  const date = new Date(isCount ? Number(value) : (value ?? Number.NaN))
  if (value === '' || Number.isNaN(date.getTime())) return ''
  const day = [String(date.getFullYear()).padStart(4, '0'), twoDigits(date.getMonth() + 1), twoDigits(date.getDate())]
  return `${day.join('-')}T${twoDigits(date.getHours())}:${twoDigits(date.getMinutes())}`
}

/** Milliseconds; null for a blank text, not-a-number for one that names no minute. */
export function parseScheduleDeadline(text: string, previous?: number | null): number | null {
  const minute = text.trim().replace(' ', 'T')
  if (!minute) return null
  if (!MINUTE_FORM.test(minute)) return Number.NaN
  // The seconds of an unchanged minute stay.
  if (previous != null && formatScheduleDeadline(previous) === minute) return previous
  const time = new Date(minute).getTime()
  return formatScheduleDeadline(time) === minute ? time : Number.NaN
}
