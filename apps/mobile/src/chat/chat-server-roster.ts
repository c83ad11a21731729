/*
 * Gives a component the user's chat rooms, backed by a roster object that is kept as long as the
 * chat client stays the same. Effects tie the roster to the component: it is followed while wanted
 * and ended when replaced or unmounted. Its state is read through the store and returned as one
 * memoized object.
 */
import { useCallback, useEffect, useMemo } from 'react'
import { useStore } from '@/lib/use-store'
import { appState } from '@/platform/device/app-state'
import { openSocket } from '@/platform/network/sockets'
import type { ChatRosterRow } from '@/resources/snapshot-record'
import { useChatClient } from './client/use-chat-client'
import { followWhileOpen } from './feed/follow-while-open'
import { forgetChatRoom } from './forget-room'
import { ChatRoster } from './roster/chat-roster'

export interface ChatServerRoster {
  readonly items: readonly ChatRosterRow[]
  /** The ids of all rooms known from the service, listed or not. */
  readonly serverIds: ReadonlySet<string>
  readonly loading: boolean
  readonly refreshing: boolean
  readonly error: string | null
  refresh(): Promise<void>
}

/** The user's groups at the chat service, followed while a list of them is before the user. */
export function useChatServerRoster(enabled: boolean): ChatServerRoster {
  const account = useChatClient()
  const roster = useMemo(
    () =>
      new ChatRoster({
        ...{ account, socket: openSocket, isForeground: () => appState.get() === 'active' },
        forget: (roomId) => forgetChatRoom(account, roomId, true),
      }),
    [account],
  )
  useEffect(() => () => roster.end(), [roster])
  const isFollowed = enabled && account.enabled
  useEffect(() => {
    // The value returned by followWhileOpen becomes the effect's cleanup, which React runs when
    // the roster or isFollowed changes and on unmount.
    if (isFollowed) return followWhileOpen(() => roster.follow())
  }, [roster, isFollowed])
  const { rooms, serverIds, loading, refreshing, error } = useStore(roster.state)
  // Stays the same function for one roster, so that it does not renew the memoized result below.
  const refresh = useCallback(() => roster.request('visible'), [roster])
  return useMemo(
    () => ({ items: rooms, serverIds, loading: account.enabled && loading, refreshing, error, refresh }),
    [rooms, serverIds, loading, refreshing, error, refresh, account],
  )
}
