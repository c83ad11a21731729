/*
 * Draws one message of a group, from the author's face down to the actions beneath it. The outer
 * row decides side, author line and tick box; the content then stacks quote, process, attachments,
 * text, tasks and files, and closes with the foot. Small parts follow the group through selectors
 * that mostly give a text or a flag, so that a change elsewhere in the group gives them an equal
 * value. Functions that reach beyond the row, such as locating a message or opening a thread, come
 * from the shared screen record.
 */
import { useMemo, useState } from 'react'
import { Pressable, View } from 'react-native'
import type { BotGroupMessage } from 'tamber-shared/bot-groups/chat-data'
import { formatPresentationTime } from '@/i18n/presentation-localizer'
import { useTranslation } from '@/i18n/use-translation'
import { SHARE_CHECKBOX_ROOM } from '@/sessions/share-image/selection/share-message-checkbox'
import { shareSelectionStore } from '@/sessions/share-image/selection/share-selection'
import { useShareSelectionActive } from '@/sessions/share-image/selection/use-share-selection'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, spacing, textStyles } from '@/theme/tokens'
import { useUserBubbleTint } from '@/theme/user-bubble/use-user-bubble-appearance'
import { userBubbleBox } from '@/theme/user-bubble/user-bubble-box'
import { Text } from '@/ui/text/text'
import { BotGroupMessageAttachments } from '../attachments/bot-group-message-attachments'
import { BotGroupQuote } from '../cards/bot-group-quote'
import { BotGroupLiveTaskCard, BotGroupTaskCard } from '../cards/bot-group-task-card'
import { isBotGroupMessageQuotable, resolveBotGroupQuote } from '../cards/quotes'
import { BotGroupMarkdownText, BotGroupUserText } from '../conversation/bot-group-text'
import { BOT_GROUP_MESSAGE_AVATAR_SIZE, BotGroupAvatar } from '../faces/bot-group-avatar'
import { GroupMaskAvatar } from '../mask/mask-avatar'
import { BotGroupHandoffFiles, BotGroupOrganizerTag } from '../plans/timeline-pieces'
import { TopicMessageCheckbox } from '../share-topic/topic-share'
import { isTopicMessageShareable } from '../share-topic/topic-share-records'
import { BotGroupMessageActions } from '../threads/message-actions'
import { BotGroupThreadEntry, BotGroupThreadPosted, BotGroupThreadShare } from '../threads/thread-controls'
import { BotGroupProcess } from '../work/process-history'
import { useGroup, useGroupChat, useGroupScreen } from './group-screen-context'
import { PendingState } from './pending-state'
import type { TimelineRow } from './timeline'

/** What somebody said in the group. The user's own words stand in a bubble, as in every conversation. */
export function GroupMessageRow({ row }: { row: TimelineRow }) {
  const styles = useThemedStyles(createStyles)
  const { message } = row
  const { shareScope } = useGroupScreen()
  // A message that cannot be shared gets neither box nor indent, even while others are being
  // ticked.
  const isTicking = useShareSelectionActive(shareScope) && isTopicMessageShareable(message)
  const [isChosen, setChosen] = useState(false)
  // What a mask wrote for the user counts as their own to the group, but stands on the left with a
  // face and an author line, so that it can be told from what they typed themselves.
  const isOwn = message.isSelf && !message.maskAttribution
  // In a run of three messages only the last shows its actions unasked; a touch on one of the
  // others brings them out, and a second touch puts them away.
  const showsActions = row.isLastOfRun || isChosen
  return (
    // A touch brings what can be done with an earlier message of a run. What lies in the message speaks for itself.
    <Pressable
      accessible={false}
      focusable={false}
      onPress={() => setChosen((before) => !before)}
      style={[isOwn ? styles.own : styles.row, isTicking && { paddingLeft: SHARE_CHECKBOX_ROOM }]}
      testID={`botGroup.message.${message.id}`}
    >
      {isOwn ? (
        <MessageContent {...{ row, showsActions }} align="right" />
      ) : (
        <>
          <View style={styles.side}>{row.isContinued ? null : <AuthorFace message={message} />}</View>
          <View style={styles.content}>
            {row.isContinued ? null : <AuthorLine message={message} />}
            <MessageContent {...{ row, showsActions }} align="left" />
          </View>
        </>
      )}
      {isTicking ? <TopicMessageCheckbox messageId={message.id} /> : null}
    </Pressable>
  )
}

function AuthorFace({ message }: { message: BotGroupMessage }) {
  const { identityFor, place } = useGroupScreen()
  const { maskAttribution, authorBotId, authorName } = message
  // A message without a bot id is looked up with an empty one, which leaves the author's name to
  // go by.
  const identity = identityFor(authorBotId ?? '', authorName)
  if (maskAttribution) return <GroupMaskAvatar self={identity} companion={maskAttribution.companion} />
  return <BotGroupAvatar identity={identity} size={BOT_GROUP_MESSAGE_AVATAR_SIZE} deviceId={place.deviceId} />
}

function AuthorLine({ message }: { message: BotGroupMessage }) {
  const styles = useThemedStyles(createStyles)
  const { language } = useTranslation()
  const { identityFor } = useGroupScreen()
  const { authorBotId, authorName, createdAt } = message
  // Holds the name of the bot's owner, despite what the variable is called. It is empty when the
  // author is not among the members or has no owner name, and the filter below then drops it
  // together with its dot.
  const member = useGroup(({ members }) => members.find(({ botId }) => botId === authorBotId)?.ownerName ?? '')
  // The first check matters: a person has no bot id, and in a group without an organizer two
  // undefined values would be equal and mark every person as one.
  const isOrganizer = useGroup(({ organizerBotId }) => Boolean(authorBotId) && organizerBotId === authorBotId)
  return (
    <View style={styles.author}>
      <Text numberOfLines={1} style={styles.name}>
        {identityFor(authorBotId ?? '', authorName).name}
      </Text>
      {isOrganizer ? <BotGroupOrganizerTag /> : null}
      <Text numberOfLines={1} style={styles.time}>
        {[message.authorKind === 'bot' && member, formatPresentationTime(new Date(createdAt), language)]
          .filter(Boolean)
          .join(' · ')}
      </Text>
    </View>
  )
}

interface ContentProps {
  row: TimelineRow
  align: 'left' | 'right'
  showsActions: boolean
}

/** A shared reply comes without whom it calls: its copy calls the one who wrote it. */
const MENTIONS_UNKNOWN = { all: false, botIds: [] }

function MessageContent({ row, align, showsActions }: ContentProps) {
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const { place, mentionContext: screenMentions, group } = useGroupScreen()
  const server = useGroupChat((chat) => chat.server)
  const media = useGroupChat((chat) => chat.media)
  const { message } = row
  // One constant object instead of a new one per drawing, so that the memo below holds for shared
  // replies too.
  const mentions = message.threadShare ? MENTIONS_UNKNOWN : message.mentions
  // The screen's context is the same for all rows; only whom this message calls is added here.
  const mentionContext = useMemo(() => ({ ...screenMentions, mentions }), [screenMentions, mentions])
  // If the author has left or the flag is missing, the kind of group decides: on a computer the
  // bot counts as the user's own, at the chat service it does not.
  const isOwned = useGroup(
    ({ members }) => members.find(({ botId }) => botId === message.authorBotId)?.isOwned ?? !server,
  )
  const homeId = useGroup(
    ({ members }) => members.find(({ botId }) => botId === message.authorBotId)?.homeDeviceId ?? '',
  )
  const { attachments, task, liveTask, process, files, threadShare } = message
  // Only groups of the chat service get a way to fetch media from there; for a group on a computer
  // the attachments receive the device id instead.
  const resolveServerMedia = server ? media : undefined
  // The group's computer comes first, then the one at which the author is at home. With place ""
  // and home "d2" this gives "d2"; if neither is known it stays empty.
  const computerId = place.deviceId || homeId
  // Stands after all hooks, because a message can be deleted while it is on the screen and React
  // needs the same hooks at each drawing. Nothing else of the message is drawn, not even its foot.
  if (message.deleted) return <Text style={styles.deleted}>{t('groupChat.quote.deleted')}</Text>
  return (
    <>
      {message.quote ? <Quote message={message} align={align} /> : null}
      {process ? <BotGroupProcess process={process} owned={isOwned} deviceId={computerId} /> : null}
      <BotGroupMessageAttachments
        {...{ attachments, align, resolveServerMedia }}
        messageId={message.id}
        deviceId={place.deviceId}
      />
      {threadShare ? (
        <BotGroupThreadShare {...{ mentionContext, resolveServerMedia }} share={threadShare} messageId={message.id} />
      ) : message.content ? (
        <Body message={message} align={align} mentionContext={mentionContext} />
      ) : null}
      {task ? <BotGroupTaskCard task={task} owned={isOwned} deviceId={computerId} /> : null}
      {liveTask ? <BotGroupLiveTaskCard task={liveTask} /> : null}
      <BotGroupHandoffFiles files={files} />
      <MessageFoot {...{ row, align, showsActions }} group={group.get()} />
    </>
  )
}

interface BodyProps {
  message: BotGroupMessage
  align: 'left' | 'right'
  mentionContext: ReturnType<typeof useGroupScreen>['mentionContext']
}

function Body({ message, align, mentionContext }: BodyProps) {
  const styles = useThemedStyles(createStyles)
  const ownTint = useUserBubbleTint()
  const { content, id, maskAttribution } = message
  // The words of a mask are laid out as a bot's, whatever kind of author the message names.
  const authorKind = maskAttribution ? 'bot' : message.authorKind
  // Only the user's own messages are aligned right. Asking this first keeps their text in the
  // bubble, shown as it was typed and not as Markdown.
  if (align === 'right')
    return (
      <View style={[styles.bubble, ownTint]} testID="message.userBubble">
        <BotGroupUserText
          content={content}
          mentionLabels={mentionContext.labels ?? []}
          mentionContext={mentionContext}
        />
      </View>
    )
  if (authorKind === 'bot')
    return <BotGroupMarkdownText richContent readOnly messageKey={id} {...{ content, authorKind, mentionContext }} />
  return (
    <BotGroupUserText content={content} mentionLabels={mentionContext.labels ?? []} mentionContext={mentionContext} />
  )
}

function Quote({ message, align }: { message: BotGroupMessage; align: 'left' | 'right' }) {
  const { locate } = useGroupScreen()
  // The cast holds because the only caller draws this part when the message has a quote.
  const quote = message.quote as NonNullable<BotGroupMessage['quote']>
  // Resolving may build a new object each time, which would look like a change whenever any
  // message arrives. As text, an unchanged quote equals the one before, and it is parsed again
  // only for drawing.
  const display = useGroup(({ messages }) => JSON.stringify(resolveBotGroupQuote(quote, messages)))
  // The quote can be pressed if its message is loaded or older pages can still be fetched, since
  // locating it then has something to find. Otherwise it gets no press handler at all.
  const isLoaded = useGroup(({ messages }) => messages.some(({ id }) => id === quote.messageId))
  const canReadBack = useGroupChat((chat) => chat.loadOlder !== undefined)
  return (
    <BotGroupQuote
      display={JSON.parse(display)}
      align={align}
      onPress={isLoaded || canReadBack ? () => locate(quote.messageId) : undefined}
    />
  )
}

interface FootProps extends ContentProps {
  /**
   * The two marks that make a group read-only: either one of them takes effect in the actions
   * below.
   */
  group: { archived?: boolean; dissolvedAt?: unknown }
}

/** How far a message is on its way; once it is there, what hangs on it and what can be done with it. */
function MessageFoot({ row, align, showsActions, group }: FootProps) {
  const { place, chat, identityFor, quoted, openThread, report, shareScope } = useGroupScreen()
  const { message } = row
  const online = useGroupChat((state) => state.online)
  const server = useGroupChat((state) => state.server)
  // Where this message was shared to, looked up by its id. Undefined outside a thread and for a
  // reply that was not shared.
  const shared = useGroupChat((state) => state.threadMeta?.shares[message.id])
  // Ids that begin with "local:" belong to messages still on their way. They show only their
  // state, and none of the threads, quotes or shares that need a final id. The hooks above have to
  // run first, as the same row may later hold a message with another id.
  if (message.id.startsWith('local:')) return <PendingState message={message} />
  const { threadShare } = message
  const isInThread = place.threadRootId !== ''
  // A shared reply leads back to the thread it came from, not to one of its own. Message m9 that
  // shares reply r3 of thread t1 opens t1 at r3; a plain message m9 opens thread m9 without a
  // message to show.
  const rootId = threadShare?.threadRootId ?? message.id
  // Threads exist only at the chat service and do not nest, and notices or other kinds of messages
  // cannot start one.
  const canOpenThread = server && !isInThread && message.kind === 'message'
  const open = () => openThread(rootId, threadShare?.messageId)
  // The first message of a thread belongs to the main talk already, so it can neither be shared
  // there nor shown as posted.
  const isReply = isInThread && !row.isThreadRoot
  // The empty root id means the whole group, so this leaves the thread and shows the shared copy
  // there. Without a share it does nothing.
  const reveal = () => shared?.messageId && openThread('', shared.messageId)
  return (
    <>
      {canOpenThread ? <BotGroupThreadEntry {...{ message, identityFor, align }} onPress={open} /> : null}
      {isReply && shared ? <BotGroupThreadPosted messageId={message.id} shared={shared} onPress={reveal} /> : null}
      {showsActions ? (
        <BotGroupMessageActions
          {...{ message, align, online }}
          readOnly={Boolean(group.archived || group.dissolvedAt)}
          shared={shared}
          onQuote={isBotGroupMessageQuotable(message) && !isInThread ? () => quoted.set(message) : undefined}
          onThread={canOpenThread ? open : undefined}
          onShare={
            isReply
              ? () =>
                  void chat
                    .get()
                    .shareToMain?.(message)
                    .catch((error) => report(error, 'groupChat.thread.shareFailed'))
              : undefined
          }
          onReveal={reveal}
          onSelect={
            isTopicMessageShareable(message) ? () => shareSelectionStore.enter(shareScope, message.id) : undefined
          }
        />
      ) : null}
    </>
  )
}

const createStyles = (colors: Palette) =>
  ({
    row: { flexDirection: 'row', gap: 10, cursor: 'auto' },
    side: { width: BOT_GROUP_MESSAGE_AVATAR_SIZE },
    content: { flex: 1, minWidth: 0, gap: spacing.xs },
    own: { alignItems: 'flex-end', gap: spacing.xs, cursor: 'auto' },
    author: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm, minHeight: BOT_GROUP_MESSAGE_AVATAR_SIZE },
    name: { ...textStyles.bodySmall, flexShrink: 1, fontWeight: fontWeight.semibold, color: colors.textPrimary },
    time: { ...textStyles.caption, flexShrink: 0, color: colors.textTertiary },
    bubble: userBubbleBox(colors),
    deleted: { ...textStyles.footnote, color: colors.textTertiary },
  }) as const
