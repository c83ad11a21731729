/*
 * Turns a length of time into a short translated text of at most three units. Milliseconds are
 * rounded to whole seconds and then go through the formatter for seconds, which picks the text by
 * the largest unit above zero.
 */
import { i18n } from '@/i18n/i18n'

const MINUTE = 60
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR
/**
 * NaN and both infinities count as zero.
 */
const finite = (value: number) => (Number.isFinite(value) ? value : 0)
const text = (key: string, parts: Record<string, number>) => i18n.t(`message.renderer.duration${key}`, parts)

export function formatLocalizedSeconds(value: number, { alwaysShowSeconds = false } = {}): string {
  const total = Math.max(0, Math.floor(finite(value)))
  const days = Math.floor(total / DAY)
  const hours = Math.floor((total % DAY) / HOUR)
  const minutes = Math.floor((total % HOUR) / MINUTE)
  const seconds = total % MINUTE
  if (days > 0) return text('DaysHoursMinutes', { days, hours, minutes })
  // From an hour on the seconds are dropped, even with alwaysShowSeconds: 86,399 gives 23h 59m.
  if (hours > 0) return text('HoursMinutes', { hours, minutes })
  if (minutes === 0) return text('Seconds', { seconds })
  return seconds > 0 || alwaysShowSeconds ? text('MinutesSeconds', { minutes, seconds }) : text('Minutes', { minutes })
}

/** Never less than a second: whatever was done took some time. */
export const formatLocalizedDuration = (ms: number): string =>
  formatLocalizedSeconds(Math.max(1, Math.round(finite(ms) / 1000)))
