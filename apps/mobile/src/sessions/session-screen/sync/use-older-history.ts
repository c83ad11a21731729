/*
 * Loads earlier messages in one of two ways. If the conversation has a ready history view, that
 * view does the reading and its snapshot tells of any error. Otherwise the hook asks the computer
 * for the page before the oldest stored message and merges it into the store. Both ways drop a
 * result whose conversation or authority has changed meanwhile.
 */
import { useCallback, useMemo, useRef, useState } from 'react'
import { isHistoryViewUnavailable } from '@/device-link/provider/calls/history-view-availability'
import { withTransientRemoteRetry } from '@/device-link/provider/transient-retry'
import { useMobileTamberTransport } from '@/device-link/provider/use-host-transport'
import {
  createPageSizes,
  listMessagesWithPayloadRetry,
  oldestMessageCursor,
  shouldKeepOlderMessagesAffordance,
} from '@/device-link/remote-sync/message-window-paging'
import { formatRemoteError } from '@/lib/remote-error'
import { findRemoteHistoryView } from '../../history-view/reads/remote-history-views'
import { remoteSessionStore as store } from '../../store/remote-session-store'
import type { SessionPlace } from '../session-place'
import type { SessionDetailSync } from './use-session-detail-sync'

export interface OlderHistory {
  loadEarlier: () => Promise<void>
  isLoading: boolean
  error: string | null
}

type Sync = Pick<SessionDetailSync, 'isHistoryLoaded' | 'request' | 'setHasOlderMessages'>

/** Reads a conversation back, a page at a time. */
export function useOlderHistory({ deviceId, sessionId }: SessionPlace, sync: Sync): OlderHistory {
  const { isHistoryLoaded, request, setHasOlderMessages } = sync
  const transport = useMobileTamberTransport(deviceId)
  const [state, setState] = useState<{ isLoading: boolean; error: string | null }>({ isLoading: false, error: null })
  // A ref, since a second call in the same render would still see the old state and ask for the
  // same page twice.
  const reading = useRef(false)
  // biome-ignore lint/correctness/useExhaustiveDependencies: each conversation has rows of its own size
  const sizes = useMemo(createPageSizes, [deviceId, sessionId])

  const loadEarlier = useCallback(async () => {
    const setError = (error: string | null) => setState((before) => ({ ...before, error }))
    const view = findRemoteHistoryView(deviceId, sessionId)
    // This way leaves isLoading alone and does not need isHistoryLoaded.
    if (view?.getSnapshot().ready) {
      await view.refresh(true)
      // The view may have been closed or replaced during the refresh; its error must not show up
      // on its successor.
      if (!view.isActive() || findRemoteHistoryView(deviceId, sessionId) !== view) return
      const { error } = view.getSnapshot()
      const isUnavailable = isHistoryViewUnavailable(error)
      setError(error && !isUnavailable ? formatRemoteError(error) : null)
      // An unavailable view is no error for the user: the messages are replaced by a full sync
      // instead.
      if (isUnavailable) await request({ reason: 'manual', replaceMessages: true })
      return
    }
    if (!deviceId || !sessionId || reading.current || !isHistoryLoaded) return
    const authority = store.captureSessionMessageAuthority(sessionId)
    if (!store.isSessionMessageAuthorityCurrent(authority)) return
    const before = oldestMessageCursor(store.getMessages(sessionId))
    // With no stored message to page back from, the offer of older ones is withdrawn.
    if (!before) {
      setHasOlderMessages(false)
      return
    }
    reading.current = true
    const isCurrent = () => store.isSessionMessageAuthorityCurrent(authority)
    // The old error stays in view while loading and goes once a page is merged.
    setState(({ error }) => ({ isLoading: true, error }))
    try {
      const page = await withTransientRemoteRetry(() =>
        listMessagesWithPayloadRetry((limit) => transport.listMessages(sessionId, { limit, before }), sizes),
      )
      // The merge is given the cursor the page was asked with. If it refuses the page, error and
      // offer stay as they were.
      if (!isCurrent() || !store.mergeEarlierMessages(sessionId, page.messages, { authority, before })) return
      setError(null)
      setHasOlderMessages(shouldKeepOlderMessagesAffordance(page))
    } catch (error) {
      if (isCurrent()) setError(formatRemoteError(error))
    } finally {
      // Runs for dropped pages too; otherwise the guard would block later calls.
      reading.current = false
      setState(({ error }) => ({ isLoading: false, error }))
    }
  }, [deviceId, sessionId, transport, isHistoryLoaded, request, setHasOlderMessages, sizes])
  return useMemo(() => ({ ...state, loadEarlier }), [state, loadEarlier])
}
