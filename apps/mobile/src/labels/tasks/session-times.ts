import type { OpenRecord } from 'tamber-shared/records'
import { readMoment } from '@/lib/read-record'
import { appTexts, presentationDate, presentationText, type TextSource } from '../presentation-text'

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR
const PREFIX = 'devices.presentation.sessionList.time.'

const AGES = [
  { below: HOUR, unit: MINUTE, key: 'minutesAgo', word: 'minute' },
  { below: DAY, unit: HOUR, key: 'hoursAgo', word: 'hour' },
  { below: 7 * DAY, unit: DAY, key: 'daysAgo', word: 'day' },
] as const

/** When something last happened in the session, as its computer tells it. */
export function getSessionListActivityAt(session: OpenRecord): string | undefined {
  return (session.lastActivityAt ?? session.userSendAt ?? session.updatedAt ?? undefined) as string | undefined
}

/** "3 hours ago", and from a week on the date. */
export function relativeTime(at: string, now: number, localizer: TextSource = appTexts): string {
  const time = readMoment(at)
  if (time === null) return presentationText(localizer, `${PREFIX}unknown`, 'Recent activity time unknown')
  const age = Math.max(0, now - time)
  if (age < MINUTE) return presentationText(localizer, `${PREFIX}justNow`, 'Just now')
  const step = AGES.find(({ below }) => age < below)
  if (!step) return presentationDate(localizer, new Date(time))
  const count = Math.floor(age / step.unit)
  const fallback = `${count} ${step.word}${count === 1 ? '' : 's'} ago`
  return presentationText(localizer, PREFIX + step.key, fallback, { count })
}

/** When `relativeTime` will read differently: until then a row that shows it need not be built again. */
export function relativeTimeChangesAt(at: string, now: number): number {
  const time = readMoment(at) ?? now
  const unit = AGES.find(({ below }) => now - time < below)?.unit
  return unit ? time + (Math.max(0, Math.floor((now - time) / unit)) + 1) * unit : Number.POSITIVE_INFINITY
}

const SHORT_AGES = [
  { below: HOUR, unit: MINUTE, key: 'minutes', sign: 'min' },
  { below: DAY, unit: HOUR, key: 'hours', sign: 'hr' },
  { below: 7 * DAY, unit: DAY, key: 'days', sign: 'd' },
  { below: 30 * DAY, unit: 7 * DAY, key: 'weeks', sign: 'wk' },
  { below: 365 * DAY, unit: 30 * DAY, key: 'months', sign: 'mo' },
  { below: Number.POSITIVE_INFINITY, unit: 365 * DAY, key: 'years', sign: 'yr' },
] as const

/** An age in as few signs as a narrow row has room for; empty for a time that cannot be read. */
export function formatRemoteSessionSidebarTime(
  at: string | null | undefined,
  now: number = Date.now(),
  localizer: TextSource = appTexts,
): string {
  const time = readMoment(at)
  if (time === null) return ''
  const age = Math.max(0, now - time)
  if (age < MINUTE) return presentationText(localizer, `${PREFIX}justNow`, 'Just now', { count: 1 })
  const { unit, key, sign } = SHORT_AGES.find(({ below }) => age < below) ?? SHORT_AGES[5]
  const count = Math.max(1, Math.floor(age / unit))
  return presentationText(localizer, PREFIX + key, `${count} ${sign}`, { count })
}
