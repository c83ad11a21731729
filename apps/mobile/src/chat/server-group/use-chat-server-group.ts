/*
 * Turns one room of the chat service, or one thread in it, into the `BotGroupChat` that a screen
 * renders. A `ChatGroup` is built for each account, room and thread; it follows the room while the
 * screen is active and focused, and its view store drives the renders. Messages still in the
 * durable outbox come from a second store and become pending rows beside the loaded history. The
 * returned object joins both with the callbacks that act on the group, and stays the same object
 * until one of its inputs changes.
 */
import { useIsFocused } from 'expo-router'
import { useCallback, useEffect, useMemo, useRef } from 'react'
import { getMobileAuthOwner } from '@/auth/auth-owner'
import { errorCode } from '@/lib/coded-error'
import type { ReadableStore } from '@/lib/store'
import { useStore } from '@/lib/use-store'
import { appState } from '@/platform/device/app-state'
import { randomUuid } from '@/platform/device/crypto'
import { openSocket } from '@/platform/network/sockets'
import { mobileDurableOutbox } from '@/sessions/outbox/records/mobile-outbox'
import type { OutboxRecord } from '@/sessions/outbox/records/outbox-record'
import type { ChatAccount } from '../client/chat-account'
import { useChatClient } from '../client/use-chat-client'
import { followWhileOpen } from '../feed/follow-while-open'
import { forgetChatRoom } from '../forget-room'
import { chatRecordsIn, enqueueChatShare } from '../outbox/chat-records'
import { removePendingChatMessage, retryPendingChatMessage } from '../outbox/pending-actions'
import { noteWatchedRoom } from '../outbox/watched-rooms'
import { chatThreadMetadata } from '../views/thread-views'
import type { BotGroupChat } from './bot-group-chat'
import { ChatGroup } from './chat-group'
import { createGroupActions } from './group-actions'
import { pendingRows } from './pending-rows'

/**
 * Gives the outbox the shape that `useStore` reads. At module level it is the same object in every
 * render.
 */
const outboxStore: ReadableStore<readonly OutboxRecord[]> = {
  get: mobileDurableOutbox.getSnapshot,
  subscribe: mobileDurableOutbox.subscribe,
}

/**
 * The root id is spread in only when there is one, so otherwise the options have no `threadRootId`
 * key at all.
 */
const openGroup = (account: ChatAccount, roomId: string, threadRootId: string | undefined) =>
  new ChatGroup({
    ...{ account, roomId, ...(threadRootId && { threadRootId }), outbox: mobileDurableOutbox, socket: openSocket },
    // Asked at each call, so the group learns the app's state of that moment and not that of its
    // creation.
    isForeground: () => appState.get() === 'active',
    forget: (isLost) => forgetChatRoom(account, roomId, isLost),
  })

/** A group of the chat service for the screen that shows it. With `threadRootId` only the answers to that message. */
export function useChatServerGroup(groupId: string, active: boolean, threadRootId?: string): BotGroupChat {
  const account = useChatClient()
  const isFocused = useIsFocused()
  // Holds the focus of the latest render. `act` reads it through a callback, so a change of focus
  // needs no new actions.
  const focused = useRef(isFocused)
  focused.current = isFocused
  const isActive = active && account.enabled && groupId !== ''
  // Focus is not among the dependencies: leaving the screen and coming back keeps the same group,
  // while a change of `isActive` makes a new one.
  const group = useMemo(
    () => openGroup(account, isActive ? groupId : '', threadRootId),
    [account, isActive, groupId, threadRootId],
  )
  const act = useMemo(() => createGroupActions(group, () => focused.current), [group])
  // Cleanup only: a group is ended when another takes its place or the screen unmounts, not when
  // focus goes.
  useEffect(() => () => group.end(), [group])
  // The room counts as watched for just as long as it is followed. A new group restarts both.
  useEffect(() => {
    if (!isActive || !isFocused) return
    const stop = followWhileOpen(() => group.follow())
    const unwatch = noteWatchedRoom(groupId)
    return () => {
      unwatch()
      stop()
    }
  }, [group, groupId, isActive, isFocused])

  const view = useStore(group.view)
  const records = useStore(outboxStore)
  const { held } = view
  const { client } = account
  // With nothing held the set is empty, so no message is left out as already loaded.
  const pending = useMemo(() => {
    const loaded = new Set(held?.page.messages.map(({ id }) => id))
    return pendingRows(chatRecordsIn(records, groupId), threadRootId, loaded)
  }, [records, held, groupId, threadRootId])
  const threadMeta = useMemo(() => (held ? chatThreadMetadata(held.page, held.self) : undefined), [held])

  const followThread = useCallback(
    async (following: boolean) => {
      const result = await client.followThread(groupId, threadRootId ?? '', following, randomUuid())
      // Read after the request, so the change builds on the page held now and not on one from
      // before the wait.
      const now = group.held
      const reads = now?.page.snapshot.reads
      if (now && reads && group.isCurrent()) {
        const mark = reads.find(({ thread_key }) => thread_key === threadRootId)
        // Defaults first, then the mark, then the answer. A mark with `read_seq` '7' and `muted`
        // true keeps both and changes only `following`; without a mark the thread starts at '0'
        // and not muted.
        const next = { muted: false, read_seq: '0', thread_key: threadRootId ?? '', ...mark, following: result }
        const others = reads.filter((other) => other !== mark)
        const snapshot = { ...now.page.snapshot, reads: [...others, next] }
        group.show({ ...now, page: { ...now.page, snapshot } })
      }
      // Not awaited, and its failure is dropped: the caller gets the answer of `followThread`
      // either way.
      void group.reload('changed').catch(() => undefined)
      return result
    },
    [group, client, groupId, threadRootId],
  )

  return useMemo((): BotGroupChat => {
    // A hidden group is shown as missing, whatever the view holds.
    const isHidden = client.personalList.hidden(groupId)
    return {
      state: isHidden ? { kind: 'missing' } : view.value,
      reload: () => void group.reload().catch(() => undefined),
      act,
      ...{ online: view.online, server: true, listHidden: isHidden, loadingOlder: view.loadingOlder },
      // `listHidden` is fixed when this object is built; this one asks the list at each call.
      isListHidden: () => client.personalList.hidden(groupId),
      acceptListState: async (state) => {
        try {
          client.personalList.merge(state)
        } catch (error) {
          // Only a state refused with this code leads to a sync of the list. Other errors go to
          // the caller.
          if (errorCode(error) !== 'INVALID_CHAT_LIST_STATE') throw error
          await client.syncListState(true)
        }
      },
      ...(held?.page.before && { loadOlder: () => group.loadOlder() }),
      media: (id, signal) => client.media(groupId, id, signal),
      markRead: (messageIds) => group.markRead(messageIds),
      uploadAttachment: (source, signal) => account.upload(groupId, source, signal),
      ...{ pending, canQueue: held !== null },
      pendingAction: {
        retry: (id) => retryPendingChatMessage(groupId, id),
        remove: (id) => removePendingChatMessage(groupId, id),
      },
      ...(threadMeta && { threadMeta }),
      ...(threadRootId && { followThread }),
      shareToMain: (message) =>
        enqueueChatShare(mobileDurableOutbox, getMobileAuthOwner().accountKey, groupId, message),
    }
  }, [view, held, pending, threadMeta, group, act, client, account, groupId, threadRootId, followThread])
}
