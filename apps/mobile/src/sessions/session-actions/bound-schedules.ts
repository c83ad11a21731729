/*
 * Finds out which active schedules are tied to a session, and asks the user before such a session
 * is archived. A local lookup first rules out sessions that cannot have any, which saves the
 * question to the computer. Otherwise the whole list is fetched under a deadline and filtered
 * here. An unknown result stays null in the confirmed variant, while the plain names and the
 * counts treat it as none.
 */
import type { DeviceInvoke } from '@/device-link/provider/device-link-types'
import { withDeadline } from '@/lib/abort'
import { groupBy } from '@/lib/group-by'
import { showAlert } from '@/platform/device/alerts'
import { sessionMayHaveScheduleRuns } from '@/resources/schedules/schedule-index-cache'
import { normalizeScheduleList, type ScheduleRecord } from '@/resources/schedules/schedule-records'
import type { RemoteSession } from '../store/remote-session'
import { resolveSessionWriteDevices } from '../store/remote-session-store'

export const SCHEDULE_LOOKUP_WAIT_MS = 1_500

interface Lookup {
  deviceId: string
  invoke: DeviceInvoke
  sessionId: string
  source?: string | null
}
type Translate = (key: string, parameters?: Record<string, unknown>) => string

/** Null when the computer did not answer in time. */
async function activeSchedules({ deviceId, invoke }: Pick<Lookup, 'deviceId' | 'invoke'>) {
  const read = invoke(deviceId, 'tamber:schedule:list', [null, { sessionBindings: true }])
  // A refusal and a missed deadline end the same way, as null, so callers need no error handling
  // of their own.
  const answer = await withDeadline(read, SCHEDULE_LOOKUP_WAIT_MS).catch(() => null)
  return answer === null ? null : normalizeScheduleList(answer).filter(({ status }) => status === 'active')
}
const namesFor = (schedules: ScheduleRecord[], sessionId: string) =>
  schedules.filter(({ targetSessionId }) => targetSessionId === sessionId).map(({ name }) => name)

/** Null when it is not known, so that nobody takes silence for "none". */
export async function loadConfirmedActiveBoundScheduleNames(lookup: Lookup): Promise<string[] | null> {
  // An empty list is a firm answer here, given without asking the computer.
  if (!sessionMayHaveScheduleRuns(lookup.deviceId, lookup.sessionId, lookup.source)) return []
  const schedules = await activeSchedules(lookup)
  // Null passes through, while an empty list of schedules is truthy and leads to an empty list of
  // names.
  return schedules && namesFor(schedules, lookup.sessionId)
}
/** The automations that go on in this session. A slow computer does not hold up an archive. */
export const loadActiveBoundScheduleNames = async (lookup: Lookup): Promise<string[]> =>
  (await loadConfirmedActiveBoundScheduleNames(lookup)) ?? []

export const anyMayHaveBoundSchedules = (deviceId: string, sessions: readonly RemoteSession[]): boolean =>
  sessions.some(({ id, source }) => sessionMayHaveScheduleRuns(deviceId, id, source as string | null))

export async function countSessionsWithActiveBoundSchedules(
  deviceId: string,
  invoke: DeviceInvoke,
  sessions: readonly RemoteSession[],
): Promise<number> {
  // One session that may have schedules is enough to ask, and that single answer then serves all
  // sessions of the computer.
  if (!anyMayHaveBoundSchedules(deviceId, sessions)) return 0
  const schedules = (await activeSchedules({ deviceId, invoke })) ?? []
  // Counts sessions and not schedules: a session with three active ones adds 1.
  return sessions.filter(({ id }) => namesFor(schedules, id).length > 0).length
}

/** The same for sessions of several computers. */
export async function countAutomatedSessions(invoke: DeviceInvoke, sessions: readonly RemoteSession[]) {
  // Sessions for which no computer can be found gather under undefined and add 0 below.
  const computers = groupBy(sessions, (session) => resolveSessionWriteDevices(session.id, session, null)?.rpcDeviceId)
  const counts = [...computers].map(([deviceId, theirs]) =>
    deviceId ? countSessionsWithActiveBoundSchedules(deviceId, invoke, theirs) : 0,
  )
  // All computers are asked at the same time, so the wait is that of the slowest one and not the
  // sum.
  return (await Promise.all(counts)).reduce((sum, count) => sum + count, 0)
}

/** Asks before a session goes into the archive in which automations still run. */
export function confirmArchiveWithSchedules(t: Translate, names: readonly string[]): Promise<boolean> {
  // Without names there is nothing to ask, and the archive may go on at once.
  if (names.length === 0) return Promise.resolve(true)
  const listed = names.map((name) => t('session.menu.archiveScheduleName', { name }))
  return new Promise((resolve) =>
    showAlert({
      title: t('session.menu.archiveScheduleConfirmTitle'),
      message: t('session.menu.archiveScheduleConfirmBody', {
        count: names.length,
        names: listed.join(t('session.menu.archiveScheduleNameSeparator')),
      }),
      buttons: [
        { label: t('devices.common.cancel'), style: 'cancel', onPress: () => resolve(false) },
        { label: t('session.menu.archive'), style: 'default', onPress: () => resolve(true) },
      ],
      // Closing the alert without a choice counts as cancel. If this also fires after a button, it
      // changes nothing, because a promise settles only once.
      onDismiss: () => resolve(false),
    }),
  )
}
