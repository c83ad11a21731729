/*
 * Supplies the pieces that the shared conversation view uses when it draws a companion's talk.
 * They are gathered in companionMessageParts, which CompanionMessages provides through a context.
 * The pieces take the companion, the facts, the threads and the ways to act from useTalk, so they
 * work only beneath that provider. Facts are fetched by a call while drawing, which gives a row
 * the newest state whenever it is drawn.
 */
import type { ReactNode } from 'react'
import { View } from 'react-native'
import { BotGroupQuote } from '@/chat/cards/bot-group-quote'
import { botTaskResultKey, readBotTaskResults } from '@/chat/cards/task-results'
import { formatBotMessageGroupTime } from '@/chat/conversation/bot-timeline'
import { CompanionMessageCard } from '@/chat/teammates/companion-message-card'
import { CompanionThreadSummary } from '@/chat/teammates/companion-threads'
import { RemoteCompanionAvatar } from '@/chat/teammates/remote-companion-avatar'
import { CompanionTaskResultCard } from '@/chat/teammates/task-result-card'
import { useTranslation } from '@/i18n/use-translation'
import type { ChatReplyQuote } from '@/sessions/composer/quotes/chat-reply-quote'
import type { MessageRenderItem } from '@/sessions/conversation/items/render-items'
import { clientIdOf } from '@/sessions/conversation-view/list/item-client-ids'
import type { MessagePartProps, MessageParts } from '@/sessions/conversation-view/message-parts'
import { useTheme } from '@/theme/theme-provider'
import { spacing, textStyles } from '@/theme/tokens'
import { Text } from '@/ui/text/text'
import { CompanionCardMarkdown } from './companion-card-markdown'
import { CompanionLearningFooter } from './companion-learning-footer'
import { COMPANION_MESSAGE_ACTIONS_HEIGHT } from './companion-message-actions'
import { MessageButtons, mayCarryThread } from './message-buttons'
import { PluginsUsed } from './plugins-used'
import { companionReplyQuoteDisplay } from './reply-quotes'
import { useTalk } from './talk-context'

/**
 * Sizes both the picture and the column kept free for it, so rows without a picture are indented
 * just as far.
 */
const FACE = 28

/** The companion's rows stand beside its picture, which a turn shows once; the user's have the whole width. */
function Frame({ item, children }: { item: MessageRenderItem; children: ReactNode }) {
  const { companion, deviceId, facts } = useTalk()
  const message = item.type === 'message' ? item.message : null
  // Items that are no messages have no time, and any empty result means that no stamp is drawn.
  const time = message && facts().timeOver(clientIdOf(message))
  // Its own are assistant messages that are not system cards, and work groups. Everything else
  // passes through without the column for the picture.
  const isItsOwn = message ? message.kind === 'assistant' && !message.systemCardType : item.type === 'work_group'
  // A continued turn and a message with a companion record leave the picture out, but its box
  // stays and keeps the text aligned. The text column has a minimum width of 0, so long content
  // shrinks to fit and does not push the row wider.
  const row = isItsOwn ? (
    <View style={{ flexDirection: 'row', gap: spacing.sm }} testID="companion.replyRow">
      <View style={{ width: FACE, height: FACE }}>
        {facts().isContinuation(item.key) || message?.companion ? null : (
          <RemoteCompanionAvatar framed {...companion} deviceId={deviceId} size={FACE} />
        )}
      </View>
      <View style={{ flex: 1, minWidth: 0 }}>
        {children}
        {item.type === 'work_group' ? <PluginsUsed workKey={item.key} /> : null}
      </View>
    </View>
  ) : (
    children
  )
  // The stamp stands outside the framed row, so it is centred over the whole width and not over
  // the text column.
  if (!time) return row
  return (
    <>
      <CompanionTimeGroupStamp timestamp={time} />
      {row}
    </>
  )
}

function CompanionTimeGroupStamp({ timestamp }: { timestamp: number }) {
  const { colors } = useTheme()
  const { language } = useTranslation()
  const style = { ...textStyles.caption, alignSelf: 'center', paddingBottom: spacing.sm } as const
  return (
    <Text style={{ ...style, color: colors.textTertiary }} testID="companion.timeGroup">
      {formatBotMessageGroupTime(timestamp, language)}
    </Text>
  )
}

function Quote({ quote }: { quote: ChatReplyQuote }) {
  const { companion, find, locate } = useTalk()
  const { t } = useTranslation()
  const names = { companion: companion.name, owner: t('groupChat.groupSettings.you') }
  // The quoted message may not be among the loaded items, in which case find gives undefined and
  // the quote itself is all there is to go on.
  const display = companionReplyQuoteDisplay(quote, find(quote.clientId), names)
  return <BotGroupQuote display={display} onPress={() => locate(quote.clientId)} />
}

/** What the companion did with others. */
function RecordCard({ message, actions }: MessagePartProps) {
  const { deviceId, facts } = useTalk()
  const { companion } = message
  // Only some records have a delegationId, so its presence is tested before the ending is looked
  // up. An ending that comes later still reaches the card, because CompanionMessages renews the
  // talk when the number of endings changes.
  const ended = companion && 'delegationId' in companion.meta && facts().endingOf(companion.meta.delegationId)
  return (
    <CompanionMessageCard
      {...{ message, deviceId }}
      ended={ended || undefined}
      renderMarkdown={(text) => <CompanionCardMarkdown text={text} cacheKey={message.key} actions={actions} />}
    />
  )
}

/** What came of a message: the talk beside it, what was learned, and the work that it reports. */
function Below({ message, actions }: MessagePartProps) {
  const { deviceId, threads, openSettings } = useTalk()
  // System cards and assistant messages without words get neither the learning lines nor the
  // results.
  const isAnswer = message.kind === 'assistant' && !message.systemCardType && message.body.trim() !== ''
  // Both values are passed on as they came; botLearningRows and readBotTaskResults do the
  // checking.
  const { botLearning, botTaskResults } = message.source.agentMeta ?? {}
  // Results wait for the turn to be completed, whereas the learning lines do not.
  const results = isAnswer && message.turnCompleted ? readBotTaskResults(botTaskResults) : []
  return (
    <>
      {threads && mayCarryThread(message) ? <CompanionThreadSummary message={message} topics={threads} /> : null}
      {isAnswer ? <CompanionLearningFooter receipts={botLearning} onOpenSettings={openSettings} /> : null}
      {results.map((meta) => {
        // Tells the results of one message apart, in the list and in the caches: message "m1" with
        // results "a" and "b" uses "m1:a" and "m1:b". The record card uses the plain message key,
        // so the three never share images or rich state.
        const key = botTaskResultKey(meta)
        const markdown = (text: string) => (
          <CompanionCardMarkdown text={text} cacheKey={`${message.key}:${key}`} actions={actions} />
        )
        return <CompanionTaskResultCard key={key} attached {...{ meta, deviceId }} renderMarkdown={markdown} />
      })}
    </>
  )
}

/**
 * Built once at module level, so the context value stays the same object and does not redraw the
 * rows on every render.
 */
export const companionMessageParts: MessageParts = {
  ...{ Frame, Quote, Below, Record: RecordCard, Buttons: MessageButtons },
  buttonsHeight: COMPANION_MESSAGE_ACTIONS_HEIGHT,
}
