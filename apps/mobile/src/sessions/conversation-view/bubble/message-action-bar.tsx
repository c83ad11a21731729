/*
 * Puts the row of small controls below a message: copy, share, fork, menu, time and cost. The bar
 * first gathers what is possible for this message, then lets buildMessageActionBarPresentation
 * decide which items appear, in what order and size, and draws them by their id. Sharing is not
 * among those items and is fitted in here, next to the copy button or at the end.
 */
import { Fragment } from 'react'
import { View } from 'react-native'
import { supplementalConversationEstimates } from 'tamber-shared/conversation/usage-costs'
import { formatPresentationTime } from '@/i18n/presentation-localizer'
import { useTranslation } from '@/i18n/use-translation'
import { formatRemoteMoney } from '@/labels/tasks/remote-money'
import { MessageUsageCost } from '@/models/usage/message-usage-cost'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { spacing, textStyles } from '@/theme/tokens'
import { Text } from '@/ui/text/text'
import { stripChatQuoteMarkerLines } from '../../composer/quotes/chat-quote-format'
import type { NormalizedMessage } from '../../conversation/messages/normalized-message'
import { buildMessageActionBarPresentation, type MessageAction } from '../../presentation/messages/message-bubble'
import { isShareableMessage } from '../../share-image/selection/shareable-message'
import { clientIdOf } from '../list/item-client-ids'
import type { MessageRowActions } from '../row-actions'
import { CopyButton, MessageControlButton, MessageShareButton } from './message-control-button'
import { useCopyText } from './message-copy'
import { MessageMenuButton } from './message-menu-button'
import { useMessageActions } from './use-message-actions'

interface MessageActionBarProps {
  message: NormalizedMessage
  actions: MessageRowActions
}

/** Small and quiet below the message; finished answers and the user's own messages have it. */
export function MessageActionBar(props: MessageActionBarProps) {
  // The check stands apart from ActionBar so that messages without a bar run none of its hooks.
  const { kind, isTurnFinalAssistant } = props.message
  return kind === 'user' || isTurnFinalAssistant ? <ActionBar {...props} /> : null
}

function ActionBar({ message, actions }: MessageActionBarProps) {
  const styles = useThemedStyles(createStyles)
  const { t, language } = useTranslation()
  // The marker lines are stripped only when the message says that its quotes are encoded;
  // otherwise such lines are the writer's own text and are copied as they stand.
  const [copyState, copy] = useCopyText(message.quotesEncoded ? stripChatQuoteMarkerLines(message.body) : message.body)
  const { menu, run, fork } = useMessageActions(message, actions)
  // An unreadable createdAt gives a date whose time is NaN; hasTime is then false, which tells the
  // presentation that there is no time to show.
  const time = new Date(message.createdAt)
  const cost = turnCostText(message)
  const { onEnterShareSelection, messageActionsLocked: isLocked = false } = actions
  // Everything is handed over as a plain yes or no. A body of nothing but spaces counts as nothing
  // to copy, and an empty cost text as no cost.
  const bar = buildMessageActionBarPresentation({
    isStreaming: message.isStreaming,
    canCopy: Boolean(message.body.trim()),
    canFork: Boolean(fork),
    hasMoreActions: menu.length > 0,
    hasTime: !Number.isNaN(time.getTime()),
    hasTurnCost: Boolean(cost),
    align: message.align,
  })
  // Comes after the hooks, which must run in the same order on every render. Without items the
  // share button is not shown either.
  if (bar.items.length === 0) return null
  const size = { buttonSize: bar.buttonSize, iconSize: bar.iconSize }
  // Needs both a handler from the list and a message that can be shared. The same size as the
  // other buttons keeps the row even.
  const share =
    onEnterShareSelection && isShareableMessage(message) ? (
      <MessageShareButton {...size} onPress={() => onEnterShareSelection(clientIdOf(message))} />
    ) : null
  // An id without a case of its own draws nothing. While message actions are locked, fork is
  // disabled and the menu is told so; copying goes on working.
  const draw = (id: MessageAction) => {
    switch (id) {
      case 'copy':
        return (
          <Fragment key={id}>
            <CopyButton {...size} onPress={copy} state={copyState} testID="message.copyButton" />
            {share}
          </Fragment>
        )
      case 'fork':
        return <MessageControlButton key={id} {...size} id={id} disabled={isLocked} onPress={fork} />
      case 'more':
        return <MessageMenuButton key={id} {...size} isLocked={isLocked} items={menu} onAction={run} />
      case 'time':
        return (
          <Text key={id} style={styles.text}>
            {formatPresentationTime(time, language)}
          </Text>
        )
      case 'cost':
        return (
          <MessageUsageCost
            key={id}
            label={cost}
            accessibilityLabel={t('message.usageCost.open', { cost })}
            deviceId={actions.remoteDeviceId}
            sessionId={message.source.sessionId}
            clientId={clientIdOf(message)}
            style={styles.text}
          />
        )
      default:
        return null
    }
  }
  // The outer glyph, not its button, stands at the margin.
  const beyond = (bar.iconSize - bar.buttonSize) / 2
  return (
    <View
      style={[
        styles.bar,
        bar.align === 'right'
          ? { alignSelf: 'flex-end', marginRight: beyond }
          : { alignSelf: 'flex-start', marginLeft: beyond },
      ]}
      testID="message.actionBar"
    >
      {bar.items.map(draw)}
      {bar.items.includes('copy') ? null : share}
    </View>
  )
}

/** What was charged, and beside it what subscriptions paid for. */
function turnCostText({ turnMoney, source }: NormalizedMessage): string {
  // Without a charge for the turn the estimates are not asked for, and the text is empty.
  const costs = turnMoney ? [turnMoney, ...supplementalConversationEstimates(source.agentMeta)] : []
  // Two entries read like '≈ first · second', with the sign only before those marked as value
  // estimates.
  return costs.map((money) => (money.kind === 'value-estimate' ? '≈ ' : '') + formatRemoteMoney(money)).join(' · ')
}

const createStyles = (colors: Palette) =>
  ({
    bar: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm, minHeight: 24 },
    text: { ...textStyles.caption, color: colors.textTertiary, fontVariant: ['tabular-nums'] },
  }) as const
