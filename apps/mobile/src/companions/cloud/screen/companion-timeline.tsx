/*
 * Draws a cloud talk, with the user's entries on the right and the companion's on the left beside
 * its face. CompanionTimeline hands DrawnTimeline the entries and a function that picks the form
 * by who wrote, and passes the loading of older entries through. Attachments on both sides use the
 * same media resolver.
 */
import { useCallback } from 'react'
import { View } from 'react-native'
import { hasRichAnswer } from 'tamber-shared/conversation/rich-answer-segments'
import { BotGroupMessageAttachments } from '@/chat/attachments/bot-group-message-attachments'
import type { ResolveServerMedia } from '@/chat/attachments/server-media'
import { BotGroupMarkdownText, BotGroupUserText } from '@/chat/conversation/bot-group-text'
import { BOT_GROUP_MESSAGE_AVATAR_SIZE } from '@/chat/faces/bot-group-avatar'
import { RemoteCompanionAvatar } from '@/chat/teammates/remote-companion-avatar'
import type { UnknownRecord } from '@/lib/read-record'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { spacing } from '@/theme/tokens'
import { useUserBubbleTint } from '@/theme/user-bubble/use-user-bubble-appearance'
import { userBubbleBox } from '@/theme/user-bubble/user-bubble-box'
import { DrawnTimeline } from '../../timeline/drawn-timeline'
import type { CloudCompanionMessage } from '../room/timeline'

/**
 * A name together with what companionAvatar returns. It is spread whole into
 * RemoteCompanionAvatar, so a field added here reaches that component too.
 */
export interface CompanionFace {
  name: string
  avatar?: UnknownRecord
  imageUrl?: string | null
}
interface TimelineProps {
  actorId: string
  companion: CompanionFace
  entries: readonly CloudCompanionMessage[]
  media: ResolveServerMedia
  /** Absent at the beginning of the talk. */
  onLoadOlder?: (() => Promise<void>) | undefined
  loadingOlder: boolean
}

/** What was said in the cloud. */
export function CompanionTimeline(props: TimelineProps) {
  // What remains in `older` is onLoadOlder and loadingOlder, which go on to the list untouched.
  const { actorId, companion, entries, media, ...older } = props
  // The face shows only at the start of a run. In companion, companion, user, companion the second
  // entry has none, while the fourth shows it again because the user wrote in between. The first
  // entry has no previous one and shows it as well. The function stays the same until the actor,
  // the face or the resolver changes.
  const draw = useCallback(
    (entry: CloudCompanionMessage, previous: CloudCompanionMessage | undefined) =>
      entry.fromCompanion ? (
        <CompanionEntry {...{ actorId, entry, companion, media }} isContinued={previous?.fromCompanion === true} />
      ) : (
        <UserEntry entry={entry} media={media} />
      ),
    [actorId, companion, media],
  )
  // The scope holds the actor's id, which keeps the talks of two companions apart.
  return <DrawnTimeline scope={`cloud:${actorId}`} {...{ entries, draw, ...older }} />
}

function UserEntry({ entry, media }: { entry: CloudCompanionMessage; media: ResolveServerMedia }) {
  const styles = useThemedStyles(createStyles)
  const ownTint = useUserBubbleTint()
  // Text can be empty when a message consists of attachments; the bubble is then left out instead
  // of being drawn empty.
  const { id, text, attachments } = entry
  return (
    <View style={styles.own} testID="cloudCompanion.message.user">
      {text ? (
        <View style={[styles.bubble, ownTint]}>
          <BotGroupUserText content={text} mentionLabels={[]} />
        </View>
      ) : null}
      <BotGroupMessageAttachments
        messageId={id}
        attachments={attachments}
        align="right"
        deviceId=""
        resolveServerMedia={media}
      />
    </View>
  )
}

interface CompanionEntryProps {
  actorId: string
  entry: CloudCompanionMessage
  companion: CompanionFace
  media: ResolveServerMedia
  /** The companion wrote right before, too. */
  isContinued: boolean
}

function CompanionEntry({ actorId, entry, companion, media, isContinued }: CompanionEntryProps) {
  const styles = useThemedStyles(createStyles)
  const { id, text, attachments } = entry
  // Only an answer with rich segments is marked as written by a bot; for other text the author
  // kind stays undefined.
  const isRich = hasRichAnswer(text)
  // The side column keeps its width without a face, so continued text lines up with the entry
  // above. Such a row is also moved up, which draws the run together.
  return (
    <View style={[styles.row, isContinued && styles.continued]} testID="cloudCompanion.message.companion">
      <View style={styles.side}>
        {isContinued ? null : (
          <RemoteCompanionAvatar framed {...companion} online={false} size={BOT_GROUP_MESSAGE_AVATAR_SIZE} />
        )}
      </View>
      <View style={styles.content}>
        {text ? (
          <BotGroupMarkdownText
            readOnly
            richContent
            authorKind={isRich ? 'bot' : undefined}
            messageKey={`cloud:${actorId}:${id}`}
            content={text}
          />
        ) : null}
        <BotGroupMessageAttachments
          messageId={id}
          attachments={attachments}
          align="left"
          deviceId=""
          resolveServerMedia={media}
        />
      </View>
    </View>
  )
}

/**
 * `side` takes its width from the avatar's size, so both change together. `content` fills what is
 * left of the row and may shrink below the width of its text.
 */
const createStyles = (colors: Palette) =>
  ({
    own: { alignItems: 'flex-end', gap: spacing.xs },
    bubble: userBubbleBox(colors),
    row: { flexDirection: 'row', gap: 10 },
    continued: { marginTop: -spacing.sm },
    side: { width: BOT_GROUP_MESSAGE_AVATAR_SIZE },
    content: { flex: 1, minWidth: 0, gap: spacing.xs },
  }) as const
