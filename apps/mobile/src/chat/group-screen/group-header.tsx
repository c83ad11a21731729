/*
 * Draws the bar above a group or one of its threads. It takes the shared record from the group
 * screen, follows the group and its chat through selectors, and settles title, subtitle, accessory
 * and avatar before handing them all to one identity header. Three things decide what is shown:
 * whether a thread is open, whether messages are being ticked for a picture, and whether a round
 * is running.
 */
import { StyleSheet, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { useShareSelectionActive } from '@/sessions/share-image/selection/use-share-selection'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { useDelayedConnectionNotice } from '@/ui/notices/connection-notice-delay'
import { ChatIdentityHeader } from '../conversation/chat-identity-header'
import { BotGroupDuoAvatar } from '../faces/bot-group-avatar'
import { identityOfMember } from '../faces/group-identities'
import { SelectAllInTopic } from '../share-topic/topic-share'
import { BotGroupThreadFollow } from '../threads/thread-controls'
import { useGroup, useGroupChat, useGroupScreen } from './group-screen-context'

interface HeaderProps {
  onBack(): void
  onOpenSettings(): void
}

/** Which group this is, who is in it, and whether somebody is at work. */
export function GroupHeader({ onBack, onOpenSettings }: HeaderProps) {
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const { place, chat, report, shareScope } = useGroupScreen()
  const group = useGroup((data) => data)
  // The avatar and the follow control get this value at once; only the words in the subtitle wait
  // for the delayed notice.
  const online = useGroupChat((state) => state.online)
  // A moment without an answer is no news: every opening begins with one.
  const isAway = useDelayedConnectionNotice(!online)
  // Undefined as long as the chat has no thread data, which includes the talk of the whole group.
  const following = useGroupChat((state) => state.threadMeta?.following)
  const isTicking = useShareSelectionActive(shareScope)
  const isInThread = place.threadRootId !== ''
  const isWorking = group.round.status === 'running'
  // Nameless members are dropped before joining, so "Ada", "" and "Bo" read "Ada, Bo" without an
  // empty place between commas.
  const people = group.members
    .map(({ name }) => name)
    .filter(Boolean)
    .join(', ')
  const title = isInThread ? t('groupChat.thread.title') : group.name
  // The first case that holds wins. In a thread the group name moves down here, because the title
  // is taken by the word for a thread. Otherwise being offline hides a running round, a running
  // round hides the topic, and an empty topic falls through to the names of the members.
  const subtitle = isInThread
    ? group.name
    : isAway
      ? t('groupChat.list.offline')
      : isWorking
        ? t('groupChat.list.running')
        : group.topic || people
  return (
    <View style={styles.header}>
      <ChatIdentityHeader
        accessory={
          isTicking ? (
            <SelectAllInTopic />
          ) : isInThread ? (
            <BotGroupThreadFollow
              {...{ following, online }}
              onChange={async (next) => chat.get().followThread?.(next)}
              onError={(error) => report(error, 'groupChat.thread.followFailed')}
            />
          ) : null
        }
        identityHint={t('groupChat.settings.open')}
        identityLabel={[title, subtitle].filter(Boolean).join(', ')}
        mark={
          isInThread ? null : (
            <BotGroupDuoAvatar
              members={group.members.filter(({ isSelf }) => !isSelf).map(identityOfMember)}
              deviceId={place.deviceId}
              online={online}
              variant="header"
              working={isWorking}
            />
          )
        }
        onBack={onBack}
        onOpenSettings={isInThread || isTicking ? undefined : onOpenSettings}
        settingsLabel={t('groupChat.settings.open')}
        settingsTestID="botGroup.settingsButton"
        subtitle={subtitle}
        testIDPrefix="botGroup"
        title={title}
      />
    </View>
  )
}

const createStyles = (colors: Palette) =>
  ({ header: { borderBottomWidth: StyleSheet.hairlineWidth, borderBottomColor: colors.chatHeaderDivider } }) as const
