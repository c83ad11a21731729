import { useCallback, useMemo } from 'react'
import type { PendingInteraction } from 'tamber-shared/records'
import { useStore } from '@/lib/use-store'
import type { RemoteMessage } from './message-identity'
import { remoteSessionStore as store } from './remote-session-store'
import type { LiveActivity, RunStatus } from './run-status'
import type { RemoteSession } from './session-lists'

/** What one part of the store holds now; draws again when that, and only that, changes. */
function useStored<Value>(read: () => Value): Value {
  return useStore(useMemo(() => ({ get: read, subscribe: store.subscribe }), [read]))
}

export const useVisibleSessions = (): readonly RemoteSession[] => useStored(store.getVisibleSessions)
export const useSession = (sessionId: string): RemoteSession | undefined =>
  useStored(useCallback(() => store.getSession(sessionId), [sessionId]))
export const useSessionMessages = (sessionId: string): readonly RemoteMessage[] =>
  useStored(useCallback(() => store.getMessages(sessionId), [sessionId]))
export const usePendingInteractions = (sessionId: string): readonly PendingInteraction[] =>
  useStored(useCallback(() => store.getPendingInteractions(sessionId), [sessionId]))
export const useRunStatus = (sessionId: string): RunStatus =>
  useStored(useCallback(() => store.getRunStatus(sessionId), [sessionId]))
export const useLiveActivity = (sessionId: string): LiveActivity | null =>
  useStored(useCallback(() => store.getLiveActivity(sessionId), [sessionId]))
