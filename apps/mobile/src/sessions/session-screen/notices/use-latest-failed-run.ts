import { useEffect, useState } from 'react'
import { useDeviceConnection } from '@/device-link/provider/device-link-context'
import { readText } from '@/lib/read-record'
import { useRemoteScheduleEventSnapshot } from '@/resources/schedules/remote-schedule-event-store'
import { loadSharedSessionScheduleIndex, sessionMayHaveScheduleRuns } from '@/resources/schedules/schedule-index-cache'
import type { FailedScheduleRunRef } from '@/resources/schedules/session-schedule-index'
import { useSessionScreen } from '../session-screen-context'

/** The last failure of an automation that works in this task, unless something later made it good. */
export function useLatestFailedRun(): FailedScheduleRunRef | null {
  const { place, session, transport } = useSessionScreen()
  const { deviceId, sessionId } = place
  const { status, connectionEpoch } = useDeviceConnection(deviceId)
  const source = readText(session?.source)
  const turnEndedAt = session?.lastTurnEndedAt
  const { sessionIndexVersion } = useRemoteScheduleEventSnapshot(deviceId)
  const [run, setRun] = useState<FailedScheduleRunRef | null>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new connection, the end of a turn and news of the automations are reasons to look again
  useEffect(() => {
    if (status !== 'online' || !sessionMayHaveScheduleRuns(deviceId, sessionId, source)) return
    let isCurrent = true
    loadSharedSessionScheduleIndex(deviceId, transport, () => isCurrent).then(
      (index) => isCurrent && setRun(index.get(sessionId)?.latestFailedRun ?? null),
      () => undefined,
    )
    return () => {
      isCurrent = false
    }
  }, [deviceId, sessionId, source, transport, status, connectionEpoch, turnEndedAt, sessionIndexVersion])
  return run
}
