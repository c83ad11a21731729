/*
 * Reads a computer's automations and runs and turns them into an index by session. The full load
 * fetches the list first, then tries the single sidebar read, and falls back to one run list for
 * each automation only when that channel is missing. The lightweight load makes the sidebar call
 * alone and takes the automations from its rows. Both sidebar paths share one strict parser, and
 * everything ends in `buildSessionScheduleIndex`.
 */
import { remoteErrorCode } from 'tamber-shared/remote-errors'
import { isHistoryViewUnavailable } from '@/device-link/provider/calls/history-view-availability'
import type { DeviceInvoke } from '@/device-link/provider/device-link-types'
import { asRecord, readName, readText } from '@/lib/read-record'
import { isTransientRemoteError } from '@/lib/remote-error'
import {
  normalizeScheduleList,
  normalizeScheduleRuns,
  type ScheduleRecord,
  type ScheduleRunRecord,
} from './schedule-records'
import { buildSessionScheduleIndex, type SessionScheduleIndex } from './session-schedule-index'

/**
 * Limits the fallback path: at most this many runs are requested for each automation.
 */
const RUN_PAGE_SIZE = 50

const SIDEBAR_INDEX_CHANNEL = 'tamber:schedule:list-sidebar-index-runs'

/** The part of a computer's transport that the index is read with. */
export interface ScheduleIndexTransport {
  schedule: {
    list(): Promise<unknown>
    listRuns(scheduleId: string, limit: number): Promise<unknown>
    /** One read for all runs, where the transport has it. */
    listSidebarIndexRuns?(): Promise<unknown>
  }
}
export interface ScheduleIndexLoadOptions {
  throwOnTransientRunListError?: boolean
  isDeviceUnresponsive?: () => boolean
}

/** Which automations drive which sessions of a computer: in one read, or on older hosts one for each automation. */
export async function loadSessionScheduleIndex(
  { schedule: transport }: ScheduleIndexTransport,
  options: ScheduleIndexLoadOptions = {},
): Promise<SessionScheduleIndex> {
  // Stands outside any catch, so a failure to list the automations fails the whole load.
  const schedules = normalizeScheduleList(await transport.list())
  if (transport.listSidebarIndexRuns) {
    try {
      return indexFromSidebarRuns(await transport.listSidebarIndexRuns(), schedules)
    } catch (error) {
      // Only a missing channel leads to the slower path. A damaged reply or a lost connection is
      // passed on, as asking once per automation would hide it.
      if (!isChannelMissing(error)) throw error
    }
  }
  const runsBySchedule = new Map<string, ScheduleRunRecord[]>()
  for (const { id } of schedules) {
    try {
      runsBySchedule.set(id, normalizeScheduleRuns(await transport.listRuns(id, RUN_PAGE_SIZE)))
    } catch (error) {
      // Treating these errors as "no runs" would give an index that looks complete while the
      // computer simply did not answer. Other errors, such as NOT_FOUND for a single automation,
      // leave that one with an empty list.
      const mustFail =
        (options.throwOnTransientRunListError && isTransientRemoteError(error)) ||
        remoteErrorCode(error) === 'DEVICE_UNRESPONSIVE' ||
        options.isDeviceUnresponsive?.()
      if (mustFail) throw error
      runsBySchedule.set(id, [])
    }
  }
  return buildSessionScheduleIndex(schedules, runsBySchedule)
}

/**
 * Has no list of automations to go by, so those without a run in the reply are not known here, and
 * a missing channel is an error.
 */
export async function loadLightweightSessionScheduleIndex(
  deviceId: string,
  invoke: DeviceInvoke,
): Promise<SessionScheduleIndex> {
  return indexFromSidebarRuns(await invoke(deviceId, SIDEBAR_INDEX_CHANNEL, []))
}

function indexFromSidebarRuns(reply: unknown, schedules?: ScheduleRecord[]): SessionScheduleIndex {
  const record = asRecord(reply)
  if (!record || !Array.isArray(record.runs)) throw new Error('Invalid schedule index')
  const sessionsOfRuns = new Map<string, string>()
  // Missing policies count as none, while missing runs are an error above.
  for (const policy of Array.isArray(record.inflightPolicies) ? record.inflightPolicies : []) {
    const runId = readText(asRecord(policy)?.runId)
    const sessionId = readText(asRecord(policy)?.sessionId)
    if (runId !== null && sessionId !== null) sessionsOfRuns.set(runId, sessionId)
  }

  const met = new Map<string, ScheduleRecord>()
  const runsBySchedule = new Map<string, ScheduleRunRecord[]>()
  for (const entry of record.runs) {
    const row = asRecord(entry) ?? {}
    const { scheduleId, runId, scheduleName, scheduleStatus, nextFireAt } = row
    // Policies are consulted only for running rows; the session named in the row itself wins over
    // the one found here.
    const inflight = row.status === 'running' ? sessionsOfRuns.get(String(runId)) : undefined
    const sessionId = readName(row.sessionId) ?? inflight
    // The normalizers take lists, so the row is wrapped in a list of one, and a row they drop
    // shows up as undefined.
    const [schedule] = normalizeScheduleList([
      { id: scheduleId, name: scheduleName, status: scheduleStatus, nextFireAt },
    ])
    const [run] = normalizeScheduleRuns([{ ...row, id: runId, sessionId }])
    // A picture with holes would show running work as idle.
    if (!schedule || !run || typeof scheduleName !== 'string') throw new Error('Invalid schedule index row')
    // The last row of an automation supplies its record, while its runs are collected below in the
    // order of the reply.
    met.set(schedule.id, schedule)
    runsBySchedule.set(schedule.id, [...(runsBySchedule.get(schedule.id) ?? []), run])
  }
  // An empty list from the caller is still a list and is used; the rows supply the automations
  // only when none was passed.
  return buildSessionScheduleIndex(schedules ?? [...met.values()], runsBySchedule)
}

function isChannelMissing(error: unknown): boolean {
  const code = remoteErrorCode(error) ?? ''
  return ['CHANNEL_NOT_ALLOWED', 'UNSUPPORTED_CAPABILITY'].includes(code) || isHistoryViewUnavailable(error)
}
