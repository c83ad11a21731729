import { asRecord, readText } from '@/lib/read-record'

/** What a computer's scheduler announces, with nothing but what the phone acts on. */
export interface SchedulerEvent {
  type: string
  scheduleId?: string
  runId?: string
  sessionId?: string
  error?: string
  /** The name of an event that can't be read. */
  rawType?: string | null
}
/** Which runs have to be read again: of one automation, of all, or none. */
export type ScheduleRunRefresh = { mode: 'none' } | { mode: 'all' } | { mode: 'schedule'; scheduleId: string }

/** What an event means for the phone. */
export interface ScheduleEventProjection {
  event: SchedulerEvent
  refresh: { runRefresh: ScheduleRunRefresh; scheduleList: boolean; sessionIndex: boolean; unreadSummary: boolean }
  /** Runs that were unread may have been read elsewhere. */
  clearsUnread: boolean
}

type Member = 'scheduleId' | 'runId' | 'sessionId'
type Effect = 'runs' | 'allRuns' | 'list' | 'index' | 'unread' | 'cleared'
interface EventKind {
  needs: readonly Member[]
  effects: readonly Effect[]
}
const kind = (needs: string, effects: string) => ({
  needs: needs.split(' ').filter(Boolean) as Member[],
  effects: effects.split(' ').filter(Boolean) as Effect[],
})
const KINDS: Readonly<Record<string, EventKind>> = {
  ready: kind('', 'list index'),
  changed: kind('scheduleId', 'runs list index unread'),
  fired: kind('scheduleId runId', 'runs index'),
  deferred: kind('scheduleId runId', 'runs'),
  completed: kind('scheduleId runId sessionId', 'runs index unread'),
  skipped: kind('scheduleId runId', 'runs index'),
  failed: kind('scheduleId runId', 'runs index unread'),
  'session-bound': kind('scheduleId runId sessionId', 'runs index'),
  read: kind('scheduleId', 'runs index unread cleared'),
  'all-read': kind('', 'allRuns index unread cleared'),
  silenced: kind('scheduleId runId', ''),
  notified: kind('scheduleId runId', ''),
  'runtime-state': kind('', ''),
}
/** Whatever it was: everything may have changed. */
const UNKNOWN = kind('', 'allRuns list index unread')

export function normalizeSchedulerEvent(payload: unknown): SchedulerEvent {
  const record = asRecord(payload)
  const textOf = (name: string) => readText(record?.[name])?.trim() || undefined
  const type = textOf('type')
  const known = type === undefined || !Object.hasOwn(KINDS, type) ? undefined : KINDS[type]
  if (!type || !known?.needs.every(textOf)) return { type: 'unknown', rawType: type ?? null }
  const event: SchedulerEvent = { type }
  for (const name of known.needs) event[name] = textOf(name)
  const sessionId = textOf('sessionId')
  if ((type === 'failed' || type === 'skipped') && sessionId) event.sessionId = sessionId
  if (type === 'failed') event.error = textOf('error') ?? ''
  return event
}

export function projectScheduleEvent(payload: unknown): ScheduleEventProjection {
  const event = normalizeSchedulerEvent(payload)
  const { effects } = KINDS[event.type] ?? UNKNOWN
  const has = (effect: Effect) => effects.includes(effect)
  const { scheduleId = '' } = event
  const runRefresh: ScheduleRunRefresh = has('allRuns')
    ? { mode: 'all' }
    : has('runs')
      ? { mode: 'schedule', scheduleId }
      : { mode: 'none' }
  return {
    event,
    refresh: { runRefresh, scheduleList: has('list'), sessionIndex: has('index'), unreadSummary: has('unread') },
    clearsUnread: has('cleared'),
  }
}

export const shouldRefreshRunsForSchedule = (refresh: ScheduleRunRefresh, scheduleId: string): boolean =>
  scheduleId !== '' && (refresh.mode === 'all' || (refresh.mode === 'schedule' && refresh.scheduleId === scheduleId))
