/*
 * Keeps one management object for a group of the chat service and turns what it stores into what a
 * settings screen needs: the group, whether it can be edited and the reason if not. A change of
 * account, group or `active` makes a new object, and an effect's cleanup ends the one before.
 * While active, it is refreshed at once and again whenever the compared fields of the given group
 * change.
 */
import { useEffect, useMemo } from 'react'
import type { BotGroupChatData } from 'tamber-shared/bot-groups/chat-data'
import { useStore } from '@/lib/use-store'
import { useChatClient } from '../client/use-chat-client'
import { canManageBotGroup } from '../records/membership'
import { GroupManagement } from './group-management'

/** The settings of a group of the chat service, for as long as they are `active`: before the user. */
export function useBotGroupSettingsManagement(given: BotGroupChatData, active: boolean) {
  const account = useChatClient()
  // biome-ignore lint/correctness/useExhaustiveDependencies: opened anew, they are read anew
  const management = useMemo(() => new GroupManagement(account, given.id), [account, given.id, active])
  const { revision, archived, dissolvedAt, notificationMode, members } = given
  const people = members.map(({ actorId, role, status }) => [actorId, role, status])
  // Compared as text: a new `members` array with the same values starts no further refresh.
  const changed = JSON.stringify([revision, archived, dissolvedAt, notificationMode, people])
  useEffect(() => () => management.end(), [management])
  // biome-ignore lint/correctness/useExhaustiveDependencies: what others changed is read again
  useEffect(() => {
    if (active) void management.refresh()
  }, [management, active, changed])
  const { snapshot, isLoading, hasFailed } = useStore(management.view)
  return useMemo(() => {
    const loading = active && isLoading
    // A member whose `homeDeviceId` is null in the snapshot takes the one from the given group,
    // and stays at null when there is none.
    const homeOf = (actorId: string | undefined) => members.find((member) => member.actorId === actorId)?.homeDeviceId
    const group = snapshot && {
      ...snapshot.group,
      members: snapshot.group.members.map((member) =>
        member.homeDeviceId === null ? { ...member, homeDeviceId: homeOf(member.actorId) ?? null } : member,
      ),
    }
    const editable =
      active && !loading && Boolean(snapshot?.managerId && group && canManageBotGroup(group) && !group.dissolvedAt)
    // The first match wins. An inactive hook is neither loading, failed nor editable, so it ends
    // at `permission`.
    const reason = loading ? null : active && hasFailed ? 'unavailable' : editable ? null : 'permission'
    return {
      ...{ group: group ?? undefined, loading, editable, reason, ready: active && !loading && snapshot !== null },
      act: management.act.bind(management),
      invite: management.invite.bind(management),
      refresh: management.refresh.bind(management),
    }
  }, [management, active, snapshot, isLoading, hasFailed, members])
}
export type GroupSettingsManagement = ReturnType<typeof useBotGroupSettingsManagement>
