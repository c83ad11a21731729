/*
 * Gives screens one interface to a group, whether the chat service or a computer has it. Both
 * hooks run on each render and the device id picks the result. For a computer, a memoised
 * `ComputerGroup` does the work, effects tie it to app state, focus, connection and revocation,
 * and its store feeds the returned chat.
 */
import { useIsFocused } from 'expo-router'
import { useEffect, useMemo } from 'react'
import { useAuth } from '@/auth/auth-context'
import {
  useDeviceConnection,
  useIsDeviceWithinReach,
  useLatestDeviceLink,
} from '@/device-link/provider/device-link-context'
import { useRevokedDevices } from '@/device-link/provider/device-status-hooks'
import { useStore } from '@/lib/use-store'
import { appState } from '@/platform/device/app-state'
import type { BotGroupChat, PendingBotGroupMessage } from '../server-group/bot-group-chat'
import { useChatServerGroup } from '../server-group/use-chat-server-group'
import { ComputerGroup } from './computer-group'

const NO_PENDING: readonly PendingBotGroupMessage[] = []

/** One group, on whichever computer it lives; without a computer the chat service has it. */
export function useBotGroupChat(deviceId: string, groupId: string, threadRootId?: string): BotGroupChat {
  // Needed with a computer too: its `acceptListState` and `listHidden` serve the computer's groups
  // as well.
  const server = useChatServerGroup(groupId, !deviceId, threadRootId)
  const computer = useComputerGroup(deviceId, groupId, server)
  return deviceId ? computer : server
}

function useComputerGroup(deviceId: string, groupId: string, list: BotGroupChat): BotGroupChat {
  const { accountGeneration } = useAuth()
  const link = useLatestDeviceLink()
  const { status, connectionEpoch } = useDeviceConnection(deviceId)
  const isWithinReach = useIsDeviceWithinReach(deviceId)
  const isRevoked = useRevokedDevices().has(deviceId)
  const isFocused = useIsFocused()
  const { acceptListState, listHidden } = list
  // biome-ignore lint/correctness/useExhaustiveDependencies: each sign-in has a group of its own
  const group = useMemo(
    () =>
      new ComputerGroup({
        ...{ deviceId, groupId, link },
        isForeground: () => appState.get() === 'active',
        acceptListState: async (state) => acceptListState?.(state),
      }),
    [deviceId, groupId, link, accountGeneration],
  )
  // Only a cleanup: when the memo yields another group, the old one ends and its late answers are
  // dropped.
  useEffect(() => () => group.end(), [group])
  useEffect(() => appState.subscribe(() => group.foregroundChanged()), [group])
  useEffect(() => {
    // Drops the copies in memory and on disk too, not just the view.
    if (deviceId && isRevoked) group.leave()
  }, [group, deviceId, isRevoked])
  // Losing focus or the connection stops the following, but the group last read stays in view.
  const isFollowed = Boolean(deviceId && groupId) && isFocused && status === 'online' && !isRevoked
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new connection may have missed changes
  useEffect(() => (isFollowed ? group.follow() : undefined), [group, isFollowed, connectionEpoch])
  const state = useStore(group.view)
  const online = deviceId !== '' && isWithinReach
  return useMemo(
    (): BotGroupChat => ({
      state: !groupId || listHidden || isRevoked ? { kind: 'missing' } : state,
      reload: group.reload,
      // Wrapped because a method handed on by itself would lose its `this`; `reload` is an arrow
      // property and needs no wrapping.
      act: (actionId, input) => group.act(actionId, input),
      markRead: (ids) => group.markRead(ids),
      ...{ online, server: false, listHidden, loadingOlder: false, pending: NO_PENDING, canQueue: false },
    }),
    [group, state, online, listHidden, isRevoked, groupId],
  )
}
