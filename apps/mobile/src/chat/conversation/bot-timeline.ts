/*
 * Works out how a conversation with a bot is laid out over time: which pieces continue a turn,
 * where times and day lines stand, which reply is the first unread, and how these moments are
 * worded. The functions keep no state between calls and walk through the messages in the order
 * given, so the caller has to pass them from old to new. Days and years follow the local calendar
 * of the device.
 */
import { HISTORY_GAP_SPLIT_MS } from 'tamber-shared/history/work-runs'
import type { MessageRow } from 'tamber-shared/records'
import { asRecord, readMoment } from '@/lib/read-record'

export const BOT_MESSAGE_TIME_GROUP_MS = 300_000

/** The client id of the message at which a thread between two bots hangs. */
export const BOT_DIRECT_MESSAGE_CLIENT_ID = {
  timelineAnchor: (first: string, second: string, third: string) => `bot-dm-thread:${first}:${second}:${third}`,
}

type Timed = Pick<MessageRow, 'createdAt'> & { clientId: string }
/**
 * A moment read as 0 or NaN counts as no time.
 */
const timeOf = ({ createdAt }: { createdAt: unknown }) => readMoment(createdAt) || null

export interface TurnPiece {
  kind: string
  completed: boolean
  start: number
  end?: number
}

/** The pieces that go on with a turn which has begun already. */
export function collectBotTurnContinuations<Item extends { key: string }>(
  items: readonly Item[],
  classify: (item: Item) => TurnPiece,
): Set<string> {
  const continuations = new Set<string>()
  let isOpen = false
  // Infinity stands for no end seen yet: a finite start minus Infinity is never above the limit,
  // so the first piece causes no split.
  let latestEnd = Number.POSITIVE_INFINITY
  for (const item of items) {
    const { kind, completed, start, end = start } = classify(item)
    if (kind === 'boundary' || start - latestEnd > HISTORY_GAP_SPLIT_MS) isOpen = false
    // Kinds other than these and "boundary" neither open nor close a turn, though their end still
    // counts for the gap. An unfinished process followed closely by a completed reply marks the
    // reply and closes the turn, so the next process starts a new one.
    if (kind === 'process' || kind === 'reply') {
      if (isOpen) continuations.add(item.key)
      isOpen = !completed
    }
    if (Number.isFinite(end)) latestEnd = Number.isFinite(latestEnd) ? Math.max(latestEnd, end) : end
  }
  return continuations
}

function collectOpeners(
  messages: readonly Timed[],
  opens: (time: number, opener: number, previous: number) => boolean,
) {
  const openers = new Map<string, number>()
  let opener: number | null = null
  let previous = 0
  for (const message of messages) {
    const time = timeOf(message)
    // Messages without a time open nothing and leave opener and previous alone.
    if (time === null) continue
    // With a span of five minutes, messages at 10:00, 10:04, 10:06 and 10:10 open at 10:00 and
    // 10:06, as the span is measured from the last opener.
    if (opener === null || opens(time, opener, previous)) {
      openers.set(message.clientId, time)
      opener = time
    }
    previous = time
  }
  return openers
}
/** Messages over which a time stands: the first one, and each that comes a while after the last such one. */
export const collectBotMessageTimeGroups = (messages: readonly Timed[], spanMs = BOT_MESSAGE_TIME_GROUP_MS) =>
  collectOpeners(messages, (time, opener) => time - opener >= spanMs)
/** Messages that begin a day. */
export const collectBotTimelineDateDividers = (messages: readonly Timed[]) =>
  collectOpeners(messages, (time, _, previous) => !isSameBotTimelineDay(time, previous))

export const isSameBotTimelineDay = (a: number, b: number): boolean =>
  new Date(a).toDateString() === new Date(b).toDateString()

export function findFirstUnreadBotReplyClientId(messages: readonly MessageRow[], readAt: number): string | null {
  if (!Number.isFinite(readAt)) return null
  const unread = messages.find((message) => {
    const meta = asRecord(message.agentMeta)
    const isReply = message.role === 'assistant' && meta?.systemCardType !== 'bot-direct-message'
    // A message without a time counts as 0, and one that came exactly at readAt counts as read.
    return isReply && !meta?.botPrivateReply && (timeOf(message) ?? 0) > readAt
  })
  return unread?.clientId ?? null
}

const CLOCK = { hour: '2-digit', minute: '2-digit' } as const
/** By the calendar: not every day has 24 hours. */
const daysBefore = (time: number, days: number) => new Date(time).setDate(new Date(time).getDate() - days)
const isSameYear = (a: number, b: number) => new Date(a).getFullYear() === new Date(b).getFullYear()

export function formatBotTimelineDate(time: number, locale: string, now = Date.now()): string {
  const daysAgo = [0, 1].find((days) => isSameBotTimelineDay(time, daysBefore(now, days)))
  // 0 means today and is falsy, hence the check against undefined.
  if (daysAgo !== undefined) {
    const text = new Intl.RelativeTimeFormat(locale, { numeric: 'auto' }).format(-daysAgo, 'day')
    return text.charAt(0).toLocaleUpperCase(locale) + text.slice(1)
  }
  const day = { month: 'short', day: 'numeric' } as const
  const format = isSameYear(time, now) ? { ...day, weekday: 'short' as const } : { ...day, year: 'numeric' as const }
  return new Intl.DateTimeFormat(locale, format).format(time)
}
export const formatBotTimelineClock = (time: number, locale: string): string =>
  new Intl.DateTimeFormat(locale, CLOCK).format(time)
export function formatBotMessageGroupTime(time: number, locale: string, now = Date.now()): string {
  // Today gets the clock alone, another day of this year adds month and day, and another year adds
  // the year as well.
  const day = isSameBotTimelineDay(time, now) ? {} : ({ month: 'short', day: 'numeric' } as const)
  const year = isSameYear(time, now) ? {} : ({ year: 'numeric' } as const)
  return new Intl.DateTimeFormat(locale, { ...CLOCK, ...day, ...year }).format(time)
}
