/*
 * Clears the unread marks of one session at its computer: first the runs that automations left
 * unread, then the session's own attention mark. The ids of unread runs come from a schedule index
 * shared by the device, and the store of schedule events is told once runs are read. A callback
 * that says whether the work still counts is asked again after waits and before sends, so a
 * session that has changed gets no further receipts.
 */
import type { DeviceInvoke } from '@/device-link/provider/device-link-types'
import { createMobileTamberTransport, type MobileTamberTransport } from '@/device-link/provider/host-transport'
import { asRecord, readText } from '@/lib/read-record'
import { isTransientRemoteError } from '@/lib/remote-error'
import { remoteScheduleEventStore } from '@/resources/schedules/remote-schedule-event-store'
import { loadSharedSessionScheduleIndex, sessionMayHaveScheduleRuns } from '@/resources/schedules/schedule-index-cache'
import type { SessionScheduleIndex } from '@/resources/schedules/session-schedule-index'
import type { RemoteSession } from '../store/remote-session'
import { remoteSessionStore as store } from '../store/remote-session-store'

/** The run whose end an event tells of, when it ran in this session. */
export function unreadRunIdFromProjection(projection: unknown, sessionId?: string | null): string | null {
  const run = asRecord(asRecord(projection)?.runPatch)
  return sessionId && run?.status === 'terminal' && run.sessionId === sessionId ? readText(run.runId) : null
}

/**
 * The index is handed over once loaded and still wanted, before any run is marked.
 */
interface ReadRunsOptions {
  onIndex?: (index: SessionScheduleIndex) => void
}

/** Marks what automations left unread in a session. Gives the runs that are read now. */
export async function markSessionScheduleRunsRead(
  transport: MobileTamberTransport,
  sessionId: string,
  deviceId: string,
  isActive: () => boolean = () => true,
  { onIndex }: ReadRunsOptions = {},
): Promise<string[]> {
  if (!sessionId || !deviceId || !isActive()) return []
  const index = await loadSharedSessionScheduleIndex(deviceId, transport, isActive)
  // Loading takes time, so the check from the start is repeated before the index is passed on.
  if (!isActive()) return []
  onIndex?.(index)
  const info = index.get(sessionId)
  const runIds = info?.unreadRunIds ?? []
  // One refused run must not hide that others were marked, so all outcomes are awaited.
  const outcomes = await Promise.allSettled(
    runIds.map(async (runId) => {
      if (!isActive()) throw new Error('READ_INACTIVE')
      await transport.schedule.markRunRead(runId)
    }),
  )
  // A passing failure is thrown even when other runs went through; a lasting one only keeps its
  // run out of the result.
  for (const outcome of outcomes) {
    if (outcome.status === 'rejected' && isTransientRemoteError(outcome.reason)) throw outcome.reason
  }
  // Outcomes stand in the order of the ids: with a, b and c, where b is refused, a and c remain.
  const read = runIds.filter((_, at) => outcomes[at]?.status === 'fulfilled')
  if (info && read.length > 0) remoteScheduleEventStore.apply(deviceId, { type: 'read', scheduleId: info.scheduleId })
  return read
}

const SUPERSEDED = 'RECEIPT_SUPERSEDED'
const RECEIPT_CHANNELS = ['notification:clear-session-attention', 'tamber:schedule:mark-run-read']
/**
 * Looks for the marker anywhere in the text, so a message that wraps it still matches.
 */
const isMarkedBy = (error: unknown, marker: string) => String((error as Error)?.message ?? error).includes(marker)

/**
 * Takes a session's marks away at its computer. A receipt speaks only for what the user saw: when the session has gone on
 * since, nothing more is sent.
 */
export async function markSessionRead(session: RemoteSession, deviceId: string, invoke: DeviceInvoke): Promise<void> {
  const { id } = session
  // Both values are compared by identity later, so a new status object counts as a change even
  // with equal contents.
  const seen = [store.getSessionLiveActivity(id), store.getSessionRunStatus(id)]
  const isCurrent = () => store.getSessionLiveActivity(id) === seen[0] && store.getSessionRunStatus(id) === seen[1]
  const assertCurrent = () => {
    if (!isCurrent()) throw new Error(SUPERSEDED)
  }
  const transport = createMobileTamberTransport({
    deviceId,
    // Just the two receipts are checked again right before sending; loading the index goes out
    // without that check.
    invoke: (target, channel, args) =>
      RECEIPT_CHANNELS.includes(channel)
        ? invoke(target, channel, args, { preSend: assertCurrent })
        : invoke(target, channel, args),
  })
  const source = readText(session.source)
  const runs = sessionMayHaveScheduleRuns(deviceId, id, source)
    ? markSessionScheduleRunsRead(transport, id, deviceId, isCurrent)
    : Promise.resolve([])
  // The failure becomes a value so that the attention mark is still cleared afterwards. It is
  // dropped when the session has moved on.
  const failure = await runs.then(
    () => null,
    (error) => (isCurrent() ? { error } : null),
  )
  await transport.clearSessionAttention(id, 'explicit').catch((error) => {
    const isExpected = isMarkedBy(error, SUPERSEDED) || isMarkedBy(error, 'CHANNEL_NOT_ALLOWED')
    // When both steps fail, the failure of the runs is the one reported below.
    if (!isExpected && !failure) throw error
  })
  if (failure) throw failure.error
}
