/*
 * Loads the page before the oldest message known to the store and merges it there, so the new rows
 * arrive through the store subscription. It also tells whether asking again makes sense, and gives
 * the oldest cursor as a sign of progress.
 */
import { useCallback, useRef, useState } from 'react'
import { useMobileTamberTransport } from '@/device-link/provider/use-host-transport'
import {
  isHostMessageRow,
  listMessagesWithPayloadRetry,
  MESSAGE_FETCH_PAGE_SIZE,
  oldestMessageCursor,
  shouldKeepOlderMessagesAffordance,
} from '../store/message-window-paging'
import { remoteSessionStore } from '../store/remote-session-store'
import { useRemoteSessionMessages } from '../store/use-session-store'

/** Reads a conversation back, a page at a time. */
export function useOlderMessages(deviceId: string, sessionId: string) {
  const transport = useMobileTamberTransport(deviceId)
  const messages = useRemoteSessionMessages(sessionId)
  const [loading, setLoading] = useState(false)
  const [reachedStart, setReachedStart] = useState(false)
  // A ref and not the loading state, because two calls before the next render would both still see
  // loading as false.
  const reading = useRef(false)
  const oldest = oldestMessageCursor(messages)
  const loadEarlier = useCallback(async () => {
    const before = oldestMessageCursor(remoteSessionStore.getMessages(sessionId))
    if (reading.current || !before) return
    reading.current = true
    setLoading(true)
    try {
      // Taken before the request, so the store can judge on merging whether the page still fits
      // what it holds.
      const authority = remoteSessionStore.captureSessionMessageAuthority(sessionId)
      const page = await listMessagesWithPayloadRetry((limit) => transport.listMessages(sessionId, { limit, before }))
      const taken = remoteSessionStore.mergeEarlierMessages(sessionId, page.messages, { authority, before })
      // A page that was not merged says nothing about the start of the conversation.
      if (taken) setReachedStart(!shouldKeepOlderMessagesAffordance(page))
    } finally {
      reading.current = false
      setLoading(false)
    }
  }, [sessionId, transport])
  // Fewer host rows than one page are taken to mean that nothing older exists, without asking.
  const mayHaveMore = messages.filter(isHostMessageRow).length >= MESSAGE_FETCH_PAGE_SIZE
  return { hasOlderMessages: mayHaveMore && !reachedStart, loadingOlder: loading, progressKey: oldest, loadEarlier }
}
