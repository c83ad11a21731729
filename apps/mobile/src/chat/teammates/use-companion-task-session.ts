import type { SessionRecord } from 'tamber-shared/records'
import { remoteSessionStore as store } from '@/sessions/store/remote-session-store'
import {
  useRemoteHomeStatusVersion,
  useRemoteSessions,
  useSessionDeviceId,
  useSessionPendingInteractions,
  useSessionRunning,
} from '@/sessions/store/use-session-store'
import { useRemoteCompanionQuery } from './use-remote-companion-query'

const REFRESH_MS = 30_000

/** The task that a companion works on: from what the phone knows anyway, else from its computer. */
export function useCompanionTaskSession(deviceId: string, sessionId: string) {
  const stored = useRemoteSessions().find(({ id }) => id === sessionId) ?? null
  const storedDevice = useSessionDeviceId(sessionId)
  useRemoteHomeStatusVersion()
  // Two computers may know a task of the same id; this card is about one of them.
  const originConflict =
    sessionId !== '' && storedDevice !== null && storedDevice !== deviceId && stored?.canonicalDeviceId !== deviceId
  const enabled = deviceId !== '' && sessionId !== '' && !originConflict
  const read = useRemoteCompanionQuery<SessionRecord | null>(deviceId, 'local-db:sessions:get', [sessionId], {
    enabled: enabled && stored === null,
    refreshIntervalMs: REFRESH_MS,
  })
  const isRunning = useSessionRunning(sessionId)
  const interactions = useSessionPendingInteractions(sessionId)
  const fromComputer = read.value?.id === sessionId ? read.value : null
  return {
    session: enabled ? (stored ?? fromComputer) : null,
    activity: enabled ? store.getSessionLiveActivity(sessionId, deviceId) : null,
    running: enabled && isRunning,
    waiting: enabled && interactions.length > 0,
    originConflict,
    refresh: read.refresh,
  }
}
