/*
 * Draws the text of group messages, either as markdown or with the characters just as typed. Both
 * ways colour mentions through the same component, which makes a mention pressable when the
 * context has a press handler and a member is found for it. The markdown way wraps the shared
 * renderer in contexts that withhold file paths, quick sends and heavy content where they do not
 * apply, and it filters what may open in the viewer.
 */
import { useCallback, useContext, useId, useMemo } from 'react'
import { type GestureResponderEvent, useWindowDimensions, View } from 'react-native'
import { withKeys } from '@/lib/with-keys'
import { MessageHeavyContentVisibilityContext } from '@/sessions/conversation-view/list/use-message-visibility'
import { MarkdownBody } from '@/sessions/conversation-view/markdown/markdown-body'
import { SelectionMenuText } from '@/sessions/conversation-view/markdown/selection-menu-text'
import { usePayloadViewer } from '@/sessions/conversation-view/payload/use-payload-viewer'
import { SessionQuickSendProvider, useSessionQuickSend } from '@/sessions/conversation-view/rich-answer/interactions'
import { buildMessageContentLayout } from '@/sessions/message-content-layout'
import type { MessagePayload } from '@/sessions/presentation/messages/message-payload'
import { ChatFilePathContext } from '@/sessions/rich-text/links/chat-file-path-context'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { textStyles } from '@/theme/tokens'
import { Text } from '@/ui/text/text'
import { type BotGroupMentionContext, botGroupMentionMember, splitBotGroupMentionSegments } from './group-mentions'

interface MentionsProps {
  text: string
  labels: readonly string[]
  context?: BotGroupMentionContext
}

/** A text with its mentions in colour; one that means a single member opens it. */
function Mentions({ text, labels, context }: MentionsProps) {
  const styles = useThemedStyles(createStyles)
  return withKeys(splitBotGroupMentionSegments(text, labels), (part) => part.text).map(({ key, item }) => {
    if (!item.isMention) return item.text
    // Without a press handler no member is looked up, and the mention is coloured only.
    const member = context?.onPress && botGroupMentionMember(item.text, context)
    const open = (event: GestureResponderEvent) => {
      // Keeps the press from reaching touchables around the text. The page coordinates tell the
      // handler where the finger was.
      event.stopPropagation()
      const { pageX: x, pageY: y } = event.nativeEvent
      if (member) context?.onPress?.(member, { x, y })
    }
    return (
      <Text
        key={key}
        accessibilityRole={member ? 'link' : undefined}
        onPress={member ? open : undefined}
        style={styles.mention}
      >
        {item.text}
      </Text>
    )
  })
}

interface BotGroupMarkdownTextProps {
  content: string
  authorKind?: string
  mentionContext?: BotGroupMentionContext
  /** Links to the web can be opened. */
  richContent?: boolean
  interactive?: boolean
  /** Heavy things may be drawn now. */
  active?: boolean
  messageKey?: string
  /** Answers may not send anything. */
  readOnly?: boolean
}

/**
 * One object shared by all renders, so the viewer hook gets the same reference each time.
 */
const PUBLIC_ONLY = {}

/** A message of a group, as its writer meant it. Files of computers mean nothing here. */
export function BotGroupMarkdownText(props: BotGroupMarkdownTextProps) {
  const { content, mentionContext, richContent = false, interactive = true, active = true, readOnly = false } = props
  const { width } = useWindowDimensions()
  const ownKey = useId()
  // Serves as the key of both the image cache and the rich state. Without messageKey it belongs to
  // this mounted component alone.
  const key = props.messageKey ?? ownKey
  const layout = useMemo(() => buildMessageContentLayout({ screenWidth: width }), [width])
  const isNear = useContext(MessageHeavyContentVisibilityContext)
  const send = useSessionQuickSend()
  const viewer = usePayloadViewer(PUBLIC_ONLY)
  const labels = mentionContext?.labels
  // Missing labels leave the text as it is.
  const renderPlainText = useCallback(
    (text: string) => (labels ? <Mentions text={text} labels={labels} context={mentionContext} /> : text),
    [labels, mentionContext],
  )
  const openPayload = viewer.open
  const open = useCallback(
    (opened: MessagePayload) => {
      // Mermaid drawings open in any case, other payloads only when they are media with an http or
      // https address, in whatever letter case. For the rest, such as media with a file address,
      // the call does nothing.
      const isPublic = opened.kind === 'media' && /^https?:\/\//i.test(opened.media.url)
      if (opened.kind === 'mermaid' || isPublic) openPayload(opened)
    },
    [openPayload],
  )
  // Limits from outside stay in force: heavy content needs both active and the surrounding context
  // to allow it, and a text that is readOnly or not interactive gets null in place of the sender.
  // Content without an "@" skips the mention pass, and rich answers are drawn only for authorKind
  // "bot".
  return (
    <ChatFilePathContext value={null}>
      <SessionQuickSendProvider value={readOnly || !interactive ? null : send}>
        <MessageHeavyContentVisibilityContext value={active && isNear}>
          <MarkdownBody
            layout={layout}
            markdownImageCacheKey={key}
            onOpenPayload={open}
            opensLinks={richContent && interactive}
            publicMediaOnly
            renderPlainText={content.includes('@') ? renderPlainText : undefined}
            renderRichAnswers={props.authorKind === 'bot'}
            richStateKey={key}
            text={content}
          />
        </MessageHeavyContentVisibilityContext>
      </SessionQuickSendProvider>
      {viewer.host}
    </ChatFilePathContext>
  )
}

interface BotGroupUserTextProps {
  content: string
  mentionLabels: readonly string[]
  mentionContext?: BotGroupMentionContext
}

/** What a person typed, word for word. */
export function BotGroupUserText({ content, mentionLabels, mentionContext }: BotGroupUserTextProps) {
  // No markdown is read here, so typed asterisks stay visible.
  const styles = useThemedStyles(createStyles)
  return (
    <View>
      <SelectionMenuText selectable style={styles.text}>
        <Mentions text={content} labels={mentionLabels} context={mentionContext} />
      </SelectionMenuText>
    </View>
  )
}

const createStyles = (colors: Palette) =>
  ({
    text: { ...textStyles.bodyLarge, color: colors.textPrimary },
    mention: { color: colors.groupMentionText },
  }) as const
