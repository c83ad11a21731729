/*
 * Checks the lists of automations and runs that arrive as unknown data and gives them types the
 * rest of the code can rely on. An entry without its ids is refused, while an odd status or a
 * missing name gets a default. Members beyond the typed ones are carried along unchecked, so their
 * readers convert them on use, times through toMillis.
 */
import { asRecord, readFitting, readMoment, readName, readOneOf, type UnknownRecord } from '@/lib/read-record'

/**
 * These arrays serve twice: the status types are derived from them and incoming values are checked
 * against them, so a new status is added here once.
 */
const SCHEDULE_STATUSES = ['active', 'paused', 'expired'] as const
const RUN_STATUSES = ['running', 'success', 'failed', 'aborted', 'interrupted', 'skipped'] as const
export type ScheduleStatus = (typeof SCHEDULE_STATUSES)[number]
export type ScheduleRunStatus = (typeof RUN_STATUSES)[number]

/** An automation as its computer lists it; every further member is the computer's own. */
export interface ScheduleRecord extends UnknownRecord {
  id: string
  name: string
  status: ScheduleStatus
}
export interface ScheduleRunRecord extends UnknownRecord {
  id: string
  scheduleId: string
  status: ScheduleRunStatus
}

/**
 * The raw record is spread first, so the checked id, name and status replace whatever it held. A
 * missing name falls back to the id.
 */
export function normalizeScheduleList(value: unknown): ScheduleRecord[] {
  return readFitting(value, (entry) => {
    const record = asRecord(entry)
    const id = readName(record?.id)
    if (!id) return null
    // An unrecognized status counts as active, so the automation still shows up as one that may
    // run.
    const status = readOneOf(record?.status, SCHEDULE_STATUSES) ?? 'active'
    return { ...record, id, name: readName(record?.name) ?? id, status }
  })
}

export function normalizeScheduleRuns(value: unknown): ScheduleRunRecord[] {
  return readFitting(value, (entry) => {
    const record = asRecord(entry)
    const id = readName(record?.id)
    const scheduleId = readName(record?.scheduleId)
    if (!id || !scheduleId) return null
    // A run must name its automation as well. An unrecognized status counts as failed, not as
    // success or as still running.
    return { ...record, id, scheduleId, status: readOneOf(record?.status, RUN_STATUSES) ?? 'failed' }
  })
}

/** Times come as milliseconds or as ISO text; 0 stands for none. */
export function toMillis(value: unknown): number {
  // Returning 0 in place of null lets callers compare and sort times directly; a record without a
  // time sorts as the oldest.
  return readMoment(value) ?? 0
}
