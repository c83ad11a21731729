/*
 * Draws a group as a cell of the strip or as a row of the full list. Both get their state from
 * useGroupLine, which joins the row with the device link, the unread marks in the resource cache
 * and the signed-in user. The list row adds the last words, the time and an unread badge. Both are
 * disabled while the computer is away.
 */
import { useSyncExternalStore } from 'react'
import { useAuth } from '@/auth/auth-context'
import { botGroupMemberLinks } from '@/chat/bot-group-collection'
import { BotGroupDuoAvatar } from '@/chat/faces/bot-group-avatar'
import { resolveTeammateStatus } from '@/chat/teammate-status'
import { useDeviceLinkState } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { formatRemoteSessionSidebarTime } from '@/labels/tasks/session-times'
import { momentText } from '@/lib/read-record'
import type { RemoteCollectionRow, RemoteResourceTarget } from '@/resources/remote-collection-rows'
import { isRemoteResourceUnread, subscribeRemoteResourceCache } from '@/resources/remote-resource-snapshot'
import { resolveRemoteText } from '@/resources/remote-text'
import type { ChatRosterRow } from '@/resources/snapshot-record'
import { plainPreview } from '../list/plain-preview'
import { StripCell, TeammateListRow } from './teammate-face'

interface GroupProps {
  /**
   * The chat fields are optional, so a plain collection row fits as well; useGroupLine then falls
   * back to the unread mark of the cache.
   */
  row: RemoteCollectionRow & Partial<Pick<ChatRosterRow, 'chatUnread' | 'groupMembers' | 'lastReplySequence'>>
  isOnline(host: RemoteResourceTarget): boolean
  onPress(): void
}

/** A group of people and bots in the strip. */
export function GroupStripCell({ row, isOnline, onPress }: GroupProps) {
  const group = useGroupLine(row, isOnline)
  const { title, isAway, status } = group
  return (
    <StripCell
      {...{ title, isAway, status, onPress }}
      disabled={isAway}
      label={[title, ...group.says].join(', ')}
      picture={<BotGroupDuoAvatar {...group.picture} variant="strip" />}
      testID={`home.teammatesStrip.group.${row.host.deviceId}.${row.item.ref.id}`}
    />
  )
}

/** The same in the list of all, with its last words. */
export function GroupListRow({ row, isOnline, onPress }: GroupProps) {
  const { t, language } = useTranslation()
  const group = useGroupLine(row, isOnline)
  const { title, isAway, status, says } = group
  const { preview, timestamp } = row.item.display
  // With no computer behind the row and no preview at all, it cannot be said that there are no
  // messages, so the text says that the preview is unavailable. An empty preview still counts as
  // no messages.
  const isUnknown = !row.host.deviceId && preview === undefined
  const words =
    plainPreview(resolveRemoteText(preview, language)) ||
    t(isUnknown ? 'groupChat.server.previewUnavailable' : 'groupChat.list.noMessages')
  const time = formatRemoteSessionSidebarTime(momentText(timestamp))
  return (
    <TeammateListRow
      {...{ title, isAway, status, time, onPress }}
      disabled={isAway}
      isMentioned={group.isMentioned}
      label={[title, ...says, words, time].filter(Boolean).join(', ')}
      picture={<BotGroupDuoAvatar {...group.picture} variant="row" />}
      preview={[isAway && t('devices.resources.hostOffline'), words].filter(Boolean).join(' · ')}
      testID={`botGroups.item.${row.host.deviceId}.${row.item.ref.id}`}
      unreadCount={group.unreadCount}
    />
  )
}

/**
 * Subscribes to both the link and the resource cache, so a cell redraws when its computer goes
 * away or its unread mark changes, even if the row stays the same.
 */
function useGroupLine(row: GroupProps['row'], isOnline: GroupProps['isOnline']) {
  const { host, item, chatUnread, groupMembers, lastReplySequence } = row
  const { t, language } = useTranslation()
  const userId = useAuth().user?.id ?? ''
  const { title, lastReplyAt, generation, teammateActivity } = item.display
  const online = useDeviceLinkState(() => isOnline(host))
  // The snapshot is a plain boolean, so a change in the cache that leaves this group's answer
  // alone causes no redraw.
  const isMarkedUnread = useSyncExternalStore(subscribeRemoteResourceCache, () =>
    isRemoteResourceUnread(userId, host.deviceId, item.ref.id, lastReplyAt, lastReplySequence),
  )
  const { count = 0, threadCount = 0, mentioned = false, threadMentioned = false } = chatUnread ?? {}
  // With count 5 and threadCount 2, a group marked unread shows 5, and one that is not shows the 2
  // from its threads. Mentions below are chosen the same way.
  const unreadCount = isMarkedUnread ? count : threadCount
  // Without chatUnread the count is 0, so no badge appears and the mark alone decides on unread. A
  // generation counts as work just while the computer is online, since an old one may linger in
  // the row.
  const status = resolveTeammateStatus({
    online,
    unread: chatUnread ? unreadCount > 0 : isMarkedUnread,
    working: online && generation !== undefined,
    activities: [teammateActivity],
  })
  // Members come from the links of the item; a bot missing from groupMembers keeps its name and
  // gets an empty avatar and color.
  const members = botGroupMemberLinks(item, language).map(({ botId, label }) => {
    const { avatar = '', avatarUrl, avatarColor = '' } = groupMembers?.find((one) => one.botId === botId) ?? {}
    return { botId, name: label, avatar, avatarColor, ...(avatarUrl && { avatarUrl }) }
  })
  return {
    title: resolveRemoteText(title, language),
    isAway: !online,
    ...{ status, unreadCount },
    isMentioned: isMarkedUnread ? mentioned : threadMentioned,
    picture: { members, deviceId: host.deviceId, online },
    /** For a screen reader. */
    says: [
      !online && t('devices.resources.hostOffline'),
      status !== 'idle' && t(`devices.companions.avatarStatus.${status}`),
    ].filter((text) => text !== false),
  }
}
