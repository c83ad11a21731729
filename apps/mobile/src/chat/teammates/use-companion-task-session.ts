/*
 * Gives a card the state of one task on one computer. A session in the phone's own store comes
 * first; only when there is none is the computer asked, through the shared batch and timer of the
 * task reads. Reading stops while the computer is out of reach, the messages are not the active
 * ones or the app is in the background, and starts with a fresh read afterwards.
 */
import { useCallback, useEffect, useRef, useState } from 'react'
import type { SessionRecord } from 'tamber-shared/records'
import { useDeviceLinkOperations, useIsDeviceWithinReach } from '@/device-link/provider/device-link-context'
import { useStore } from '@/lib/use-store'
import { appState } from '@/platform/device/app-state'
import { remoteSessionStore as store } from '@/sessions/store/remote-session-store'
import {
  useRemoteHomeStatusVersion,
  useRemoteSessions,
  useSessionDeviceId,
  useSessionPendingInteractions,
  useSessionRunning,
} from '@/sessions/store/use-session-store'
import { useMessageHistoryActive } from '@/ui/panes/recent-message-histories'
import { readCompanionTask, subscribeCompanionTaskRefresh } from './task-reads'

const REFRESH_MS = 30_000

/** The task that a companion works on: from what the phone knows anyway, else from its computer. */
export function useCompanionTaskSession(deviceId: string, sessionId: string) {
  const stored = useRemoteSessions().find(({ id }) => id === sessionId) ?? null
  const storedDevice = useSessionDeviceId(sessionId)
  // The live activity below comes from a plain call on the store, so a rerender that picks up its
  // changes has to come from the hooks here.
  useRemoteHomeStatusVersion()
  // Two computers may know a task of the same id; this card is about one of them.
  const originConflict =
    sessionId !== '' && storedDevice !== null && storedDevice !== deviceId && stored?.canonicalDeviceId !== deviceId
  const enabled = deviceId !== '' && sessionId !== '' && !originConflict
  const read = useTaskRead(deviceId, sessionId, enabled && stored === null)
  const isRunning = useSessionRunning(sessionId)
  const interactions = useSessionPendingInteractions(sessionId)
  return {
    session: enabled ? (stored ?? read.task) : null,
    activity: enabled ? store.getSessionLiveActivity(sessionId, deviceId) : null,
    running: enabled && (isRunning || isTurnOpen(read.task)),
    waiting: enabled && interactions.length > 0,
    originConflict,
    refresh: read.refresh,
  }
}

/**
 * A turn is open when it started after the last one ended: 500 against 400 is open, 500 against
 * 500 is not. Missing times count as 0, so no task means no open turn.
 */
const isTurnOpen = (task: SessionRecord | null) =>
  Number(task?.activeTurnStartedAt ?? 0) > Number(task?.lastTurnEndedAt ?? 0)

/** All cards of a computer ask together, and only while somebody can see them. */
function useTaskRead(deviceId: string, sessionId: string, isWanted: boolean) {
  const { invoke, openLink } = useDeviceLinkOperations()
  const online = useIsDeviceWithinReach(deviceId)
  const isSeen = useMessageHistoryActive()
  const isInFront = useStore(appState) === 'active'
  const [task, setTask] = useState<SessionRecord | null>(null)
  // Holds the read of the running effect, so that `refresh` can keep one identity and does nothing
  // while no asking is allowed.
  const ask = useRef<() => void>(undefined)
  const isAsking = isWanted && online && isSeen && isInFront
  useEffect(() => {
    if (!isAsking) return
    let isOver = false
    // The batch may use this function for other cards of the same computer, so it opens the link
    // itself.
    const request: typeof invoke = async (...call) => {
      await openLink(deviceId)
      return invoke(...call)
    }
    const read = () => {
      // The device id is the batch key and, below, the timer's scope, which brings the cards of
      // one computer into one batch. After cleanup the read may still settle, with null for
      // instance; `isOver` keeps that out of the state. A failed read leaves the last task
      // standing until the next tick.
      readCompanionTask(deviceId, deviceId, sessionId, request, () => !isOver).then(
        (answer) => isOver || setTask(answer as SessionRecord | null),
        () => undefined,
      )
    }
    ask.current = read
    read()
    const stop = subscribeCompanionTaskRefresh(deviceId, REFRESH_MS, read)
    return () => {
      isOver = true
      ask.current = undefined
      stop()
    }
  }, [isAsking, deviceId, sessionId, invoke, openLink])
  // After a change of session the state still holds the former task, which must not appear under
  // the new id.
  return { task: task?.id === sessionId ? task : null, refresh: useCallback(() => ask.current?.(), []) }
}
