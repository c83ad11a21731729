import { useCallback, useEffect, useMemo, useRef, useState } from 'react'
import { useAuth } from '@/auth/auth-context'
import { useDeviceLink } from '@/device-link/provider/device-link-context'
import { useMobileTamberTransport } from '@/device-link/provider/use-host-transport'
import { createRemoteReadRecovery } from '@/device-link/remote-sync/read-recovery'
import { isSupersededError } from '@/device-link/remote-sync/superseded'
import { useRemoteSyncCoordinator } from '@/device-link/remote-sync/sync-coordinator'
import { formatRemoteError } from '@/lib/remote-error'
import { useSharedHistoryView } from '../../history-view/reads/use-remote-history-view'
import { createTransientTopicSubscriptionCoordinator } from '../../history-view/window/session-window-sync'
import { useNewSessionCreationTask } from '../../new-session/creation/use-creation-task'
import { sessionMessageLifecycle } from '../../store/messages/session-message-lifecycle'
import { remoteSessionStore } from '../../store/remote-session-store'
import type { SessionPlace } from '../session-place'
import { runSessionSync } from './session-sync-run'
import { useContentRecoveryDiagnostics } from './use-content-recovery-diagnostics'
import { useHistoryInvalidation } from './use-history-invalidation'
import { useQueueReads } from './use-queue-reads'

export interface SessionDetailSync {
  request: (request: { reason: string; replaceMessages?: boolean }) => Promise<void>
  isSyncing: boolean
  /** The queue may have changed, and its new state is not here yet. */
  isReadingQueue: ReturnType<typeof useQueueReads>
  /** The computer's own state has been read on the connection of now. */
  isSyncedForConnection: boolean
  /** The history was settled at least once since the screen opened. */
  isHistoryLoaded: boolean
  /** What the message window offers; the history view knows for itself. */
  hasOlderMessages: boolean
  setHasOlderMessages: (has: boolean) => void
  /** Names the session and the connection on which its history was read last. */
  confirmedHistoryKey: string | null
  lastSyncedAt: number | null
  error: string | null
}

export const historyConfirmationKey = (sessionId: string, connectionEpoch: number): string =>
  `${sessionId}:${connectionEpoch}`

const subscriptions = createTransientTopicSubscriptionCoordinator()

/** Keeps an open session in step with its computer: on opening it, on every new connection, and on request. */
export function useSessionDetailSync(place: SessionPlace): SessionDetailSync {
  const { deviceId, sessionId } = place
  const link = useDeviceLink(deviceId)
  const { status, connectionEpoch } = link
  const { user } = useAuth()
  const transport = useMobileTamberTransport(deviceId)
  // Until the computer has the task, it can say nothing about it.
  const canAsk = useNewSessionCreationTask(sessionId) === null && status === 'online'
  const view = useSharedHistoryView(deviceId, sessionId, transport, () => true, canAsk)
  const [isSyncing, setSyncing] = useState(false)
  const [syncedEpoch, setSyncedEpoch] = useState<number | null>(null)
  const [history, setHistory] = useState({ isLoaded: false, hasOlder: false })
  const [confirmedHistoryKey, setConfirmedKey] = useState<string | null>(null)
  const [outcome, setOutcome] = useState<{ error: string | null; at: number | null }>({ error: null, at: null })
  const generation = useRef(0)

  // biome-ignore lint/correctness/useExhaustiveDependencies: the store starts anew when it learns whose it is
  useEffect(() => {
    if (!sessionId) return
    const authority = remoteSessionStore.enterSessionMessageDetail(sessionId)
    return () => void sessionMessageLifecycle.leave(sessionId, 'screen-left', authority)
  }, [sessionId, user?.id])

  const context = JSON.stringify([user?.id, deviceId, sessionId, connectionEpoch, canAsk])
  const request = useRemoteSyncCoordinator(async (run) => {
    if (!deviceId || !sessionId || !canAsk) return
    setSyncing(true)
    try {
      await runSessionSync(run, {
        ...{ ...place, connectionEpoch, link, transport, view, subscriptions },
        isCatchingUp: syncedEpoch !== null && syncedEpoch !== connectionEpoch,
        historyConfirmation: {
          ...{ key: historyConfirmationKey(sessionId, connectionEpoch) },
          ...{ generation: generation.current, generationRef: generation },
          commit: ({ key }) => setConfirmedKey(key),
        },
        onHistoryLoaded: (hasOlder) =>
          setHistory((before) => ({ isLoaded: true, hasOlder: hasOlder ?? before.hasOlder })),
      })
      if (run.isStale()) return
      setSyncedEpoch(connectionEpoch)
      setOutcome({ error: null, at: Date.now() })
      recovery.succeeded()
    } catch (error) {
      if (run.isStale() || isSupersededError(error)) return
      setOutcome(({ at }) => ({ error: formatRemoteError(error), at }))
      recovery.failed(error)
      throw error
    } finally {
      if (!run.isStale()) setSyncing(false)
    }
  }, context)
  const recovery = useMemo(
    () =>
      createRemoteReadRecovery(
        () => void request({ reason: 'retry' }),
        () => true,
      ),
    [request],
  )
  useEffect(() => () => recovery.dispose(), [recovery])

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new connection may have missed something
  useEffect(() => {
    generation.current += 1
    setSyncing(false)
    if (canAsk) void request({ reason: 'connected' })
  }, [context, request])

  // biome-ignore lint/correctness/useExhaustiveDependencies: a computer that could not be asked may have come back
  useEffect(() => {
    if (outcome.error && status === 'online' && link.getPresenceAvailability(deviceId))
      void request({ reason: 'computer-back' })
  }, [link.presenceVersion])

  const isReadingQueue = useQueueReads(sessionId, transport, canAsk)
  useHistoryInvalidation(sessionId, () => void request({ reason: 'history-changed' }))
  const recoveryState = isSyncing ? 'syncing' : outcome.error ? 'failed' : 'idle'
  useContentRecoveryDiagnostics(recoveryState, JSON.stringify([deviceId, sessionId]))

  const setHasOlderMessages = useCallback((hasOlder: boolean) => setHistory((before) => ({ ...before, hasOlder })), [])
  const isSyncedForConnection = status === 'online' && syncedEpoch === connectionEpoch
  return useMemo(
    () => ({
      ...{ request, isSyncing, isReadingQueue, isSyncedForConnection, confirmedHistoryKey, setHasOlderMessages },
      isHistoryLoaded: history.isLoaded,
      hasOlderMessages: history.hasOlder,
      lastSyncedAt: outcome.at,
      error: outcome.error,
    }),
    [
      request,
      isSyncing,
      isReadingQueue,
      isSyncedForConnection,
      confirmedHistoryKey,
      setHasOlderMessages,
      history,
      outcome,
    ],
  )
}
