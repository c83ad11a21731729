/*
 * Draws what ties a thread to the group talk around it: the way in from a message, a reply shown
 * to the whole group, the mark on a reply that was shown there, and the switch for news. The views
 * don't call each other; data comes in through props and presses leave through callbacks. Just the
 * follow button keeps state, for as long as its change is under way.
 */
import { Bell, BellRing, CornerDownRight } from 'lucide-react-native'
import { useState } from 'react'
import { View } from 'react-native'
import type { BotGroupMessage, BotGroupThreadShare as ThreadShare } from 'tamber-shared/bot-groups/chat-data'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, spacing, textStyles } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { HomeHeaderGlassButton } from '@/ui/buttons/header-glass-button'
import { Touchable } from '@/ui/buttons/touchable'
import { Spinner } from '@/ui/notices/spinner'
import { Text } from '@/ui/text/text'
import { BotGroupMessageAttachments } from '../attachments/bot-group-message-attachments'
import type { ResolveServerMedia } from '../attachments/server-media'
import { BotGroupMarkdownText } from '../conversation/bot-group-text'
import type { BotGroupMentionContext } from '../conversation/group-mentions'
import { BOT_GROUP_INLINE_AVATAR_SIZE, BotGroupAvatar } from '../faces/bot-group-avatar'
import type { IdentityFor } from '../faces/group-identities'
import { ChatThreadSummary } from './chat-thread-summary'

interface EntryProps {
  message: BotGroupMessage
  identityFor: IdentityFor
  onPress: () => void
  align: 'left' | 'right'
}

/** The thread that hangs on a message; on one that shows a reply, the thread of that reply. */
export function BotGroupThreadEntry({ message, identityFor, onPress, align }: EntryProps) {
  const { t } = useTranslation()
  const { threadShare } = message
  // Preview and unread count are chosen separately: the message's own value wins, and that of the
  // shown reply steps in where it is null or undefined.
  const preview = message.threadPreview ?? threadShare?.threadPreview
  const unread = message.threadUnread ?? threadShare?.threadUnread
  const replies = preview?.replies ?? []
  // With nothing new the list is empty and joins to '', which makes the summary fall back to the
  // age of the last reply. A mention is told only along with a count above 0; the false it leaves
  // otherwise is filtered out before joining.
  const news =
    unread && unread.count > 0
      ? [t('groupChat.thread.newReplies', { count: unread.count }), unread.mentioned && t('groupChat.thread.mentioned')]
      : []
  // Faces come from the responders if the preview names them, otherwise from the replies, where
  // somebody who answered twice appears twice. The last reply in the list is taken as the latest,
  // so the preview has to run from oldest to newest. A shown reply without a count passes 1,
  // because the summary draws nothing for 0.
  return (
    <ChatThreadSummary
      avatars={(preview?.responders ?? replies).map(({ id, authorBotId, authorName }) => (
        <BotGroupAvatar
          key={id}
          identity={identityFor(authorBotId ?? '', authorName)}
          size={BOT_GROUP_INLINE_AVATAR_SIZE}
        />
      ))}
      replyCount={message.replyCount ?? (threadShare ? 1 : 0)}
      lastReplyAt={replies.at(-1)?.createdAt}
      unread={news.filter(Boolean).join(' · ')}
      accessibilityHint={replies.map(({ authorName, text }) => `${authorName}: ${text}`).join(' · ')}
      {...{ onPress, align }}
      testID={`botGroup.thread.${message.id}`}
      compact
    />
  )
}

interface FollowProps {
  /** Undefined where a thread can't be followed. */
  following: boolean | undefined
  online: boolean
  /**
   * Receives the wanted state, not the present one. A rejection is handed to onError.
   */
  onChange(following: boolean): Promise<unknown>
  onError(error: unknown): void
}

/** Whether news of this thread are told. */
export function BotGroupThreadFollow({ following, online, onChange, onError }: FollowProps) {
  const { colors } = useTheme()
  const { t } = useTranslation()
  const [isBusy, setBusy] = useState(false)
  if (following === undefined) return null
  // The button is disabled from the press until the promise settles, so a second press can't send
  // another change meanwhile. Catching in between lets the code go on to clear the busy state
  // after a rejection. The icon doesn't change in advance: it follows the prop, so the parent has
  // to pass the new value.
  const toggle = async () => {
    setBusy(true)
    await onChange(!following).catch(onError)
    setBusy(false)
  }
  const Icon = following ? BellRing : Bell
  return (
    <HomeHeaderGlassButton
      accessibilityLabel={t(`groupChat.thread.${following ? 'following' : 'follow'}`)}
      disabled={!online || isBusy}
      onPress={() => void toggle()}
      testID="botGroup.thread.follow"
    >
      <Icon size={iconSize.lg} strokeWidth={iconStroke.regular} color={following ? colors.cta : colors.textPrimary} />
    </HomeHeaderGlassButton>
  )
}

interface ShareProps {
  share: ThreadShare
  /**
   * The message that shows the reply. It keys the text, and stands in for the attachments when the
   * share doesn't name its source message.
   */
  messageId: string
  mentionContext: BotGroupMentionContext
  resolveServerMedia?: ResolveServerMedia
  /**
   * Offered only while the reply is loading, beside the spinner; an unavailable one gets a note
   * without a button.
   */
  onRetry?: () => void
}

/** A reply of a thread, shown to the whole group. */
export function BotGroupThreadShare({ share, messageId, mentionContext, resolveServerMedia, onRetry }: ShareProps) {
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  // A missing author name becomes '', which the filter in the author line drops, so the edited
  // mark then stands there without a leading separator.
  const { status, authorName = '', attachments = [] } = share
  return (
    <View style={styles.share} testID="botGroup.thread.share">
      {status === 'available' ? (
        <>
          <Text style={styles.note}>
            {t(`groupChat.thread.${share.sharedByAuthor ? 'sharedOwn' : 'sharedOther'}`, { name: authorName })}
          </Text>
          <Text style={styles.author}>
            {[authorName, share.edited && t('groupChat.thread.edited')].filter(Boolean).join(' · ')}
          </Text>
          <BotGroupMessageAttachments
            {...{ attachments, align: 'left', deviceId: '', resolveServerMedia }}
            messageId={share.messageId ?? messageId}
          />
          <BotGroupMarkdownText
            readOnly
            richContent
            messageKey={messageId}
            content={share.content ?? ''}
            authorKind={share.authorKind}
            mentionContext={mentionContext}
          />
        </>
      ) : (
        <View style={styles.line}>
          {status === 'loading' ? <Spinner size={iconSize.sm} /> : null}
          <Text style={styles.note}>
            {t(`groupChat.thread.${status === 'loading' ? 'sourceLoading' : 'sourceUnavailable'}`)}
          </Text>
          {status === 'loading' && onRetry ? (
            <MainWindowActionButton
              density="compact"
              action={{ label: t('groupChat.settings.retry'), onPress: onRetry }}
            />
          ) : null}
        </View>
      )}
    </View>
  )
}

interface PostedProps {
  /**
   * The reply inside the thread, used here just for the test id; the copy in the group is
   * shared.messageId.
   */
  messageId: string
  /**
   * Without a messageId the mark is still drawn but can't be pressed, as there is no copy to go
   * to. bySelf changes only the wording.
   */
  shared: { messageId?: string; bySelf: boolean }
  onPress: () => void
}

/** A reply that the whole group has seen too. */
export function BotGroupThreadPosted({ messageId, shared, onPress }: PostedProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  return (
    <Touchable
      disabled={!shared.messageId}
      hitSlop={10}
      onPress={onPress}
      style={styles.line}
      testID={`botGroup.thread.shared.${messageId}`}
    >
      <CornerDownRight size={iconSize.xs} strokeWidth={iconStroke.regular} color={colors.textTertiary} />
      <Text style={styles.note}>{t(`groupChat.thread.${shared.bySelf ? 'postedSelf' : 'postedOther'}`)}</Text>
    </Touchable>
  )
}

/**
 * The line style serves both the note in place of a reply that isn't available and the pressable
 * mark. For the mark, its minimum height of 24 and a hitSlop of 10 above and below make 44 to
 * touch.
 */
const createStyles = (colors: Palette) =>
  ({
    share: { gap: spacing.xs, paddingLeft: spacing.md, borderLeftWidth: 2, borderLeftColor: colors.border },
    author: { ...textStyles.footnote, fontWeight: fontWeight.medium, color: colors.textPrimary },
    note: { ...textStyles.caption, color: colors.textSecondary },
    line: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm, minHeight: 24 },
  }) as const
