/*
 * Renders nothing, but marks a session's schedule runs as read while its screen has focus, the
 * device is online and the app is in the foreground. The focus effect wraps the marking in
 * whileInForeground, and the id of the last ended run is among its dependencies, so a run that
 * ends while the task is open starts another pass.
 */
import { useCallback } from 'react'
import { useDeviceConnection } from '@/device-link/provider/device-link-context'
import { readText } from '@/lib/read-record'
import { useRemoteScheduleEventSnapshot } from '@/resources/schedules/remote-schedule-event-store'
import { sessionMayHaveScheduleRuns } from '@/resources/schedules/schedule-index-cache'
import { whileInForeground } from '@/resources/while-in-foreground'
import { useFocusEffect } from '@/ui/navigation/use-focus-effect'
import { markSessionScheduleRunsRead, unreadRunIdFromProjection } from '../../session-actions/mark-session-read'
import { useSessionScreen } from '../session-screen-context'

/** What automations did in a task is read with it, and at once what they do while it is open. */
export function ReadScheduleRuns(): null {
  const { place, session, transport } = useSessionScreen()
  const { deviceId, sessionId } = place
  const { status } = useDeviceConnection(deviceId)
  const { lastProjection } = useRemoteScheduleEventSnapshot(deviceId)
  const endedRunId = unreadRunIdFromProjection(lastProjection, sessionId)
  const source = readText(session?.source)
  useFocusEffect(
    // biome-ignore lint/correctness/useExhaustiveDependencies: another run has ended here
    useCallback(() => {
      if (status !== 'online' || !sessionMayHaveScheduleRuns(deviceId, sessionId, source)) return undefined
      return whileInForeground(() => {
        // Handed over as a callback, so a call still under way can learn that the user has left
        // meanwhile. A failed call is dropped silently.
        let isSeen = true
        markSessionScheduleRunsRead(transport, sessionId, deviceId, () => isSeen).catch(() => undefined)
        return () => {
          isSeen = false
        }
      })
    }, [status, deviceId, sessionId, source, transport, endedRunId]),
  )
  return null
}
