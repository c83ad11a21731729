/*
 * Turns the messages and history snapshot of a session into the rows on screen and publishes the
 * same rows to the shared conversation state. Messages are first reconciled with the snapshot,
 * then built into a window, then arranged by the dress if there is one. While an answer merely
 * grows, the last window is extended instead of built anew. Older pages are fetched by a chase
 * that watches how many rows are visible.
 */
import { useEffect, useMemo, useRef, useState } from 'react'
import { useDeviceConnection } from '@/device-link/provider/device-link-context'
import { oldestMessageCursor } from '@/device-link/remote-sync/message-window-paging'
import { useMessageHistoryActive } from '@/ui/panes/recent-message-histories'
import { growLastAnswer } from '../conversation/items/growing-answer'
import type { ForkOrigin } from '../conversation/items/mobile-render-items'
import { HistoryViewHandoff } from '../history-view/history-handoff'
import type { HistoryView } from '../history-view/history-view-controller'
import { useHiddenHistoryChase } from '../history-view/reads/hidden-history-chase'
import { useRemoteHistoryView } from '../history-view/reads/use-remote-history-view'
import { isStreamingRow } from '../history-view/rows/history-render-items'
import { buildMobileSessionRenderWindow, type SessionRenderWindow } from '../history-view/window/session-render-window'
import { localSendStartedAt } from '../outbox/pending/local-sends'
import { pendingSendItemKey } from '../outbox/pending/pending-send-items'
import type { RemoteMessage } from '../store/messages/message-identity'
import { useSessionMessages } from '../store/messages/use-session-messages'
import type { RemoteSession } from '../store/remote-session'
import {
  useAgentTaskUpdates,
  useSessionInputProjection,
  useSessionPendingInteractions,
  useSessionRunning,
} from '../store/use-session-store'
import type { SessionScreenState } from './session-screen-context'
import { findErrorTailClientId } from './tail/tail-state'

export interface SessionConversation {
  items: SessionRenderWindow['items']
  view: HistoryView
  hasOlder: boolean
  isLoadingOlder: boolean
  isRunning: boolean
}

/** What was said and done, as rows that keep their identity while the agent writes. */
export function useSessionConversation(screen: SessionScreenState, isFollowed: boolean): SessionConversation {
  const { place, session, transport, dress, conversation, sync, older } = screen
  const { deviceId, sessionId } = place
  const { status } = useDeviceConnection(deviceId)
  const active = useMessageHistoryActive()
  const messages = useSessionMessages(sessionId, deviceId)
  const history = useRemoteHistoryView(deviceId, sessionId, transport, () => active, status === 'online')
  const { view, snapshot } = history
  const isRunning = useSessionRunning(sessionId)
  const { autoResumePending } = useSessionInputProjection(sessionId)
  const interactions = useSessionPendingInteractions(sessionId)
  const taskUpdates = useAgentTaskUpdates(sessionId)
  // Lives as long as the component. State is used because React may discard a memoized value, and
  // with it whatever the handoff has gathered.
  const [handoff] = useState(() => new HistoryViewHandoff(isStreamingRow))
  const previous = useRef<SessionRenderWindow | null>(null)

  // Anything but text counts as no source, so the builders below get one form of absence.
  const sessionSource = typeof session?.source === 'string' ? session.source : undefined
  const forkOrigin = useForkOrigin(session)
  // Gives a function that remembers its last result. When a dependency changes, a new function
  // with an empty memory takes over, so the first call after that builds the whole window.
  const build = useMemo(() => {
    const buildWhole = (messages: readonly RemoteMessage[]) => {
      const { messages: rows, pending, tail } = handoff.reconcile(snapshot, messages, isRunning)
      const common = {
        ...{ sessionId, sessionSource, autoResumePending },
        pendingQuestionIds: new Set(interactions.map(({ request }) => request.requestId)),
      }
      // A start time of null means that this device has no record of sending the message; any
      // other value, even 0, counts as local.
      const isLocal = (clientId: string) => localSendStartedAt(pendingSendItemKey(clientId)) !== null
      // Both sources go in: the history view with its snapshot, and the raw messages as they are
      // in the store. The previous window goes along so that rows can keep their identity from one
      // build to the next.
      const window = buildMobileSessionRenderWindow({
        history: {
          ...{ view, snapshot, messages, taskUpdates, ...common },
          ...{ pendingHandoff: pending, staleTail: tail, streaming: isRunning },
          localUserClientIds: new Set(
            messages.flatMap(({ role, clientId }) =>
              role === 'user' && clientId && isLocal(clientId) ? [clientId] : [],
            ),
          ),
        },
        raw: {
          messages,
          taskUpdates,
          options: { ...common, isSessionStreaming: isRunning, preserveSourceOrder: true },
        },
        previous: previous.current,
        forkOrigin,
        errorTailClientId: isFollowed ? null : findErrorTailClientId(rows),
      })
      return { messages, rows, window }
    }
    let last: ReturnType<typeof buildWhole> | null = null
    return (messages: readonly RemoteMessage[]) => {
      // Tries the cheap way first: the old items are compared with the old and new messages to see
      // if only the last answer grew. A null result, or no earlier build, leads to a whole build.
      // On the cheap way only the messages and items are replaced; the rest of the window and the
      // reconciled rows carry over.
      const items = last && growLastAnswer(last.window.items, last.messages, messages, sessionSource)
      last = last && items ? { ...last, messages, window: { ...last.window, items } } : buildWhole(messages)
      return last
    }
  }, [
    handoff,
    view,
    snapshot,
    taskUpdates,
    interactions,
    isRunning,
    autoResumePending,
    sessionId,
    sessionSource,
    forkOrigin,
    isFollowed,
  ])
  const shown = useMemo(() => build(messages), [build, messages])
  // Set after the build above, which therefore still saw the window of the render before. In the
  // other order a window would be compared with itself.
  previous.current = shown.window
  // Made once for each dress and not for each render, so one arrangement sees the successive lists
  // of rows.
  const arrange = useMemo(() => dress?.createArrangement(), [dress])
  const { items: built } = shown.window
  // Whoever searches, quotes or shares finds what is shown, and nothing else.
  const items = useMemo(() => (arrange ? arrange(built, isRunning) : built), [arrange, built, isRunning])
  // The snapshot decides once it is ready; until then the answer comes from the synced messages.
  // The cursor given to the chase is chosen by the same test, so both speak of the same source.
  const hasOlder = snapshot.ready ? snapshot.hasMore : sync.hasOlderMessages
  const isLoadingOlder = older.isLoading || history.isLoadingOlder
  // Counts the rows after arranging, so messages that produce no visible row do not pass for
  // content. It waits until the history is loaded and the pane is active, and loads through the
  // same function as the rest of the screen.
  const isIncomplete = useHiddenHistoryChase(
    {
      scope: sessionId,
      enabled: active && sync.isHistoryLoaded,
      visibleCount: items.length,
      canLoadEarlier: hasOlder,
      loading: isLoadingOlder,
      cursor: snapshot.ready ? snapshot.nextCursor : oldestMessageCursor(messages),
    },
    older.loadEarlier,
  )
  // Published after the commit, because writing to shared state while rendering could update other
  // components in the middle of it.
  useEffect(
    () =>
      conversation.set({
        ...{ ...shown.window, items, messages: shown.rows },
        ...{ isIncomplete, hasOlder, isLoadingOlder, isFollowed },
      }),
    [conversation, shown, items, isIncomplete, hasOlder, isLoadingOlder, isFollowed],
  )
  return { items, view, hasOlder, isLoadingOlder, isRunning }
}

/** Where a forked session left the history that it inherited. */
function useForkOrigin(session: RemoteSession | null): ForkOrigin | null {
  // The empty object lets a missing session pass through the same checks, which then give null.
  // All three fields must be text. Depending on them and not on the session keeps the origin the
  // same object when the session is merely refreshed, which spares a whole rebuild of the rows.
  const { parentSessionId, forkedAtMessageId, createdAt } = session ?? ({} as Partial<RemoteSession>)
  return useMemo(
    () =>
      typeof parentSessionId === 'string' && typeof forkedAtMessageId === 'string' && typeof createdAt === 'string'
        ? { parentSessionId, forkedAtMessageId, forkedSessionCreatedAt: createdAt }
        : null,
    [parentSessionId, forkedAtMessageId, createdAt],
  )
}
