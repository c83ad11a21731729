/*
 * Reads a scheduler event of unknown shape and works out what the phone has to refresh because of
 * it. A single table holds, for each event type, the ids it must carry, its effects and the
 * resulting run status. Normalizing checks the payload against that table, and projecting looks
 * the result up again to turn effects into refresh flags. Whatever cannot be read counts as a
 * change to everything, so a new or damaged event costs extra loading but leaves nothing stale.
 */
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
  /** What became of the run that the event is about. */
  runPatch: { scheduleId: string | null; runId: string | null; sessionId: string | null; status: RunStatus }
  /** Runs that were unread may have been read elsewhere. */
  clearsUnread: boolean
}

type Member = 'scheduleId' | 'runId' | 'sessionId'
type Effect = 'runs' | 'allRuns' | 'list' | 'index' | 'unread' | 'cleared'
type RunStatus = 'running' | 'deferred' | 'terminal' | 'bound' | 'read' | 'unknown'
interface EventKind {
  needs: readonly Member[]
  effects: readonly Effect[]
  status: RunStatus
}
/**
 * Splitting an empty text gives one empty word, which the filter removes. The casts accept any
 * word, so the table must spell members and effects exactly as the types do.
 */
const kind = (needs: string, effects: string, status: RunStatus = 'unknown'): EventKind => ({
  status,
  needs: needs.split(' ').filter(Boolean) as Member[],
  effects: effects.split(' ').filter(Boolean) as Effect[],
})
/**
 * Types without effects are listed all the same: left out, they would count as unknown and reload
 * everything.
 */
const KINDS: Readonly<Record<string, EventKind>> = {
  ready: kind('', 'list index'),
  changed: kind('scheduleId', 'runs list index unread'),
  fired: kind('scheduleId runId', 'runs index', 'running'),
  deferred: kind('scheduleId runId', 'runs', 'deferred'),
  completed: kind('scheduleId runId sessionId', 'runs index unread', 'terminal'),
  skipped: kind('scheduleId runId', 'runs index', 'terminal'),
  failed: kind('scheduleId runId', 'runs index unread', 'terminal'),
  'session-bound': kind('scheduleId runId sessionId', 'runs index', 'bound'),
  read: kind('scheduleId', 'runs index unread cleared', 'read'),
  'all-read': kind('', 'allRuns index unread cleared', 'read'),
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
  // Only own keys count; a plain lookup of 'toString' would find the inherited function.
  const known = type === undefined || !Object.hasOwn(KINDS, type) ? undefined : KINDS[type]
  // One missing or blank id makes the whole event unknown, so it leads to the broad refresh
  // instead of one with no target.
  if (!type || !known?.needs.every(textOf)) return { type: 'unknown', rawType: type ?? null }
  const event: SchedulerEvent = { type }
  for (const name of known.needs) event[name] = textOf(name)
  const sessionId = textOf('sessionId')
  // These two may end before a task exists, so their session is optional. For other types a
  // session that is not required is dropped, as with 'deferred'.
  if ((type === 'failed' || type === 'skipped') && sessionId) event.sessionId = sessionId
  if (type === 'failed') event.error = textOf('error') ?? ''
  return event
}

export function projectScheduleEvent(payload: unknown): ScheduleEventProjection {
  const event = normalizeSchedulerEvent(payload)
  // The type is now either a key of the table or 'unknown'. The table must therefore never get an
  // entry of that name, or the fallback would no longer apply.
  const { effects, status } = KINDS[event.type] ?? UNKNOWN
  const has = (effect: Effect) => effects.includes(effect)
  // The empty default never reaches the 'schedule' mode, because each type with the 'runs' effect
  // also requires a scheduleId.
  const { scheduleId = '', runId = null, sessionId = null } = event
  const runRefresh: ScheduleRunRefresh = has('allRuns')
    ? { mode: 'all' }
    : has('runs')
      ? { mode: 'schedule', scheduleId }
      : { mode: 'none' }
  return {
    event,
    refresh: { runRefresh, scheduleList: has('list'), sessionIndex: has('index'), unreadSummary: has('unread') },
    runPatch: { scheduleId: scheduleId || null, runId, sessionId, status },
    clearsUnread: has('cleared'),
  }
}

/**
 * An empty id matches nothing, not even when all runs are to be refreshed.
 */
export const shouldRefreshRunsForSchedule = (refresh: ScheduleRunRefresh, scheduleId: string): boolean =>
  scheduleId !== '' && (refresh.mode === 'all' || (refresh.mode === 'schedule' && refresh.scheduleId === scheduleId))
