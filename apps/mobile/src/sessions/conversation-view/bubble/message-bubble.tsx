/*
 * Draws one row of the conversation from top to bottom: spoken author, source labels, attachments,
 * then an error notice or the bubble, and last the notes and buttons. MessageBubble decides which
 * of these a message gets, and BubbleContent chooses between a card of the system and text. The
 * parts from the context can add a quote and content below, and replace the usual action bar.
 * Errors, system cards and steps of an intermediate process go without author and buttons.
 */
import { MessageCircle, Send, TriangleAlert } from 'lucide-react-native'
import { memo, useContext, useMemo } from 'react'
import { View } from 'react-native'
import { MCP_APP_CARD } from 'tamber-shared/mcp-apps'
import { useAuth } from '@/auth/auth-context'
import { useTranslation } from '@/i18n/use-translation'
import { readText } from '@/lib/read-record'
import { useModelName } from '@/models/providers/use-model-name'
import { McpAppCard } from '@/plugins/small-apps/mcp-app-card'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, spacing, textStyles } from '@/theme/tokens'
import { useUserBubbleTint } from '@/theme/user-bubble/use-user-bubble-appearance'
import { userBubbleBox } from '@/theme/user-bubble/user-bubble-box'
import { ErrorNotice } from '@/ui/notices/error-notice'
import { SpokenHeading } from '@/ui/text/spoken-heading'
import { Text } from '@/ui/text/text'
import { isMobileAutoResumeRowInFlight } from '../../conversation/errors/auto-resume'
import { isOwnUserBubble } from '../../conversation/items/mobile-render-items'
import type { NormalizedMessage } from '../../conversation/messages/normalized-message'
import { planHeadingKey } from '../../conversation/requests/interaction-messages'
import { buildMessageContentLayout } from '../../message-content-layout'
import { pendingSendTokens } from '../../outbox/pending/pending-send-text'
import { summarizeMessageBubblePresentation } from '../../presentation/messages/message-bubble'
import { imSourceHeaderTitle } from '../../presentation/messages/message-source-labels'
import { AuthorizationMessageCard } from '../../requests/authorization-message-card'
import { markdownPlainText } from '../../rich-text/markdown/markdown-plain-text'
import { MobileSystemCard } from '../cards/system-card'
import { clientIdOf } from '../list/item-client-ids'
import { MarkdownBody } from '../markdown/markdown-body'
import { SelectionMenuText } from '../markdown/selection-menu-text'
import { AnswererNameContext, MessagePartsContext } from '../message-parts'
import type { MessageRowActions, RowProps } from '../row-actions'
import { AgentErrorDetails } from './agent-error-details'
import { AttachmentStrip } from './attachment-strip'
import { MessageActionBar } from './message-action-bar'
import { MessageSourceLabels } from './source-labels'
import { UserText } from './user-text'

/** One message: who sent it, what it says, and what can be done with it. */
export function MessageBubble({ item, actions }: RowProps<'message'>) {
  const { message } = item
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  // A card of the system may come in a row of the user's, such as that of a turn taken up again.
  const isUserAligned = !message.systemCardType && summarizeMessageBubblePresentation(message).isUserAligned
  // Here the side is named after the speaker; the attachments get it as right or left.
  const align = isUserAligned ? 'user' : 'agent'
  const { screenWidth } = actions
  // Kept until the width changes, so that children receive the same object from one render to the
  // next.
  const layout = useMemo(() => buildMessageContentLayout({ screenWidth }), [screenWidth])
  // Without a provider there are no parts: no quote, nothing below, and MessageActionBar in place
  // of their buttons.
  const parts = useContext(MessagePartsContext)
  const { attachments = [], modelMismatch } = message
  // Falsy when no part can draw the quote, so that a quote by itself does not open an empty bubble
  // in hasBubble.
  const replyQuote = parts && message.replyQuote
  // Goes by the role and wins over hasBubble: the body is then shown in a notice and not in a
  // bubble.
  const isError = message.role === 'error'
  // Read for every message, as a hook may not depend on a condition; it is applied to the user's
  // own bubbles alone.
  const ownTint = useUserBubbleTint()
  const { user } = useAuth()
  // In a shared task others write too; the colour is the user's own.
  const isOwn = isOwnUserBubble(message, { accountId: user?.id, remoteDeviceId: actions.remoteDeviceId })
  // A message that brought nothing but attachments shows them without an empty bubble below. With
  // neither bubble nor attachments there is no author heading either.
  const hasBubble = Boolean(
    message.systemCardType || message.body || message.secondaryBody || message.hookSource || replyQuote,
  )
  return (
    <View style={[styles.row, isUserAligned && styles.userRow]}>
      {message.systemCardType || isError || actions.intermediateProcess || !(hasBubble || attachments.length) ? null : (
        <Author isUser={message.kind === 'user'} name={isOwn ? undefined : message.sharedAuthorName} />
      )}
      <MessageSourceLabels message={message} align={align} actions={actions} />
      {attachments.length > 0 ? (
        <AttachmentStrip
          attachments={attachments}
          align={isUserAligned ? 'right' : 'left'}
          layout={layout}
          messageKey={message.key}
          onOpen={actions.onOpenPayload}
        />
      ) : null}
      {message.failedSamplingAttempt ? (
        <Text style={styles.note}>{t('message.renderer.failedSamplingAttempt')}</Text>
      ) : null}
      {isError ? (
        <ErrorMessage message={message} actions={actions} />
      ) : hasBubble ? (
        <View
          style={isUserAligned ? [styles.userBubble, isOwn && ownTint] : styles.answer}
          testID={isUserAligned ? 'message.userBubble' : 'message.agentBubble'}
        >
          {replyQuote ? <parts.Quote quote={replyQuote} /> : null}
          <BubbleContent message={message} actions={actions} />
        </View>
      ) : null}
      {parts && !isError && !actions.intermediateProcess ? <parts.Below {...{ message, actions }} /> : null}
      {modelMismatch && !isUserAligned ? <ModelMismatch {...modelMismatch} deviceId={actions.remoteDeviceId} /> : null}
      {isError || message.systemCardType || actions.intermediateProcess ? null : parts ? (
        <parts.Buttons message={message} actions={actions} />
      ) : (
        <MessageActionBar message={message} actions={actions} />
      )}
    </View>
  )
}

/**
 * A heading for screen readers that names who speaks. The name of a user is passed in for messages
 * of others and left out for one's own; that of the answerer comes from the context.
 */
const Author = memo(function Author({ isUser, name }: { isUser: boolean; name?: string }) {
  const { t } = useTranslation()
  const answerer = useContext(AnswererNameContext)
  const author = isUser ? name : answerer
  // The wording for a missing name: the user's own messages end up here, and answers whose
  // answerer is not known.
  const nobody = t(`message.renderer.${isUser ? 'youSaid' : 'agentSaid'}`)
  return <SpokenHeading>{author ? t('message.renderer.authorSaid', { name: author }) : nobody}</SpokenHeading>
})

/**
 * The notice shows the body; the details appear inside it only when there is a raw error besides.
 */
function ErrorMessage({ message, actions }: { message: NormalizedMessage; actions: MessageRowActions }) {
  const { body, rawError } = message
  // Wrapped only if it exists, because AgentErrorDetails takes the presence of a handler as the
  // sign to offer the diagnosis. The handler gets both the shown text and the raw one.
  const { onDiagnoseError } = actions
  return (
    <ErrorNotice message={body} style={{ alignSelf: 'stretch' }}>
      {rawError ? (
        <AgentErrorDetails
          message={rawError}
          onDiagnose={onDiagnoseError && (() => onDiagnoseError({ message: body, details: rawError }))}
        />
      ) : null}
    </ErrorNotice>
  )
}

/**
 * The cases go from the special to the general: an authorization, an app card that can run, any
 * other system card, and then text. Each card returns early, so the body and the secondary text of
 * such a message are not drawn here.
 */
function BubbleContent({ message, actions }: { message: NormalizedMessage; actions: MessageRowActions }) {
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const { hookSource, systemCardType, body, secondaryBody } = message
  // Must come before the general case below, which would take this type as well. Missing data
  // becomes an empty object.
  if (systemCardType === 'authorization')
    return <AuthorizationMessageCard authorization={message.systemCardData ?? {}} />
  if (systemCardType) {
    const clientId = clientIdOf(message)
    const { sessionId } = message.source
    // The app card needs both ids and a canRun that is exactly true. If one of them is missing,
    // the message falls through to MobileSystemCard with the same type and data.
    if (systemCardType === MCP_APP_CARD && message.systemCardData?.canRun === true && clientId && sessionId) {
      // Both come from the card's loose data and are read as text, with an empty string when there
      // is none.
      const { title, fallbackText } = message.systemCardData
      return (
        <McpAppCard
          clientId={clientId}
          deviceId={actions.remoteDeviceId}
          sessionId={sessionId}
          text={readText(fallbackText) ?? ''}
          title={readText(title) ?? ''}
        />
      )
    }
    // Whether a resumed turn is still under way is worked out from the row's place in the
    // conversation: its client id is compared with that of the turn's owner and of the last input.
    // A running state that is not given counts as not running, and a capability that is not given
    // as 'unknown'.
    return (
      <MobileSystemCard
        type={systemCardType}
        data={message.systemCardData ?? {}}
        deviceId={actions.remoteDeviceId}
        autoResumeInFlight={isMobileAutoResumeRowInFlight({
          isContinuationTurnOwner: clientId === actions.continuationTurnClientId,
          tamberTurnRunning: actions.tamberTurnRunning === true,
          isLastUserInput: clientId === actions.lastUserInputClientId,
          projectionCapability: actions.continuationInFlightProjectionCapability ?? 'unknown',
        })}
      />
    )
  }
  // Source, plan heading, body and secondary text, each left out when it is missing. What a user
  // wrote goes to UserText, which is also told whether an automation sent it; other bodies go to
  // MessageText as markdown. The secondary text is made plain line by line, and the line breaks
  // are put back afterwards.
  return (
    <>
      {hookSource ? <HookSource {...hookSource} /> : null}
      {message.kind === 'plan_review' ? (
        <Text style={styles.planHeading} testID="message.planHeading">
          {t(planHeadingKey(message))}
        </Text>
      ) : null}
      {body ? (
        message.kind === 'user' ? (
          <UserText
            body={body}
            tokens={pendingSendTokens(body, message)}
            itemKey={message.key}
            clientId={clientIdOf(message)}
            isAutomatic={Boolean(message.automationOrigin)}
            actions={actions}
          />
        ) : (
          <MessageText message={message} actions={actions} />
        )
      ) : null}
      {secondaryBody ? (
        <SelectionMenuText selectable style={styles.secondary}>
          {secondaryBody.split('\n').map(markdownPlainText).join('\n')}
        </SelectionMenuText>
      ) : null}
    </>
  )
}

interface ModelMismatchProps {
  /**
   * Both are model ids, not names; they are looked up for the device before they are shown.
   */
  selected: string
  actual: string
  deviceId: string
}

/** Another model than the chosen one answered. */
function ModelMismatch({ selected, actual, deviceId }: ModelMismatchProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  // Gives a function, so that one hook serves both the chosen model and the one that answered.
  const modelName = useModelName(deviceId)
  return (
    <View style={styles.aside} testID="message.modelMismatch">
      <TriangleAlert size={iconSize.sm} strokeWidth={iconStroke.regular} color={colors.statusAccent} />
      <Text numberOfLines={2} style={styles.note}>
        {t('message.renderer.modelMismatch', {
          actual: modelName(null, actual),
          selected: modelName(null, selected),
        })}
      </Text>
    </View>
  )
}

/** Through which chat service the message came. */
function HookSource({ im, channelName }: NonNullable<NormalizedMessage['hookSource']>) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  // Telegram has its own icon; any other service gets the speech bubble. Below, a missing title or
  // channel is filtered out, so that no dot stands alone.
  const Icon = im === 'telegram' ? Send : MessageCircle
  return (
    <View style={styles.aside} testID="message.hookSource">
      <Icon size={iconSize.sm} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
      <Text numberOfLines={1} style={styles.note}>
        {[imSourceHeaderTitle(im), channelName].filter(Boolean).join(' · ')}
      </Text>
    </View>
  )
}

interface MessageTextProps {
  message: NormalizedMessage
  actions: MessageRowActions
}

/**
 * Draws bodies that are not the user's, so plan reviews come through here too, while rich answers
 * are left to the kind 'assistant'. Pictures are cached under the message key, but the state of
 * rich content is kept under the client id.
 */
function MessageText({ message, actions }: MessageTextProps) {
  const { screenWidth, onOpenPayload, onOpenSessionLink } = actions
  // Built again from the same width, since BubbleContent does not pass the layout of MessageBubble
  // on.
  const layout = useMemo(() => buildMessageContentLayout({ screenWidth }), [screenWidth])
  return (
    <MarkdownBody
      layout={layout}
      markdownImageCacheKey={message.key}
      onOpenPayload={onOpenPayload}
      onOpenSessionLink={onOpenSessionLink}
      renderRichAnswers={message.kind === 'assistant'}
      richStateKey={clientIdOf(message)}
      streaming={message.isStreaming === true}
      text={message.body}
    />
  )
}

/**
 * A row stretches its children, so an answer takes the full width; userRow sets them to the right
 * at their own width. The user's bubble clips its content to its shape, and minWidth 0 lets an
 * answer become narrower than what it holds.
 */
const createStyles = (colors: Palette) =>
  ({
    row: { gap: spacing.xs, alignItems: 'stretch' },
    userRow: { alignItems: 'flex-end' },
    userBubble: { ...userBubbleBox(colors), gap: 6, overflow: 'hidden' },
    answer: { minWidth: 0, gap: spacing.sm },
    secondary: { ...textStyles.footnote, color: colors.textSecondary },
    note: { ...textStyles.caption, flexShrink: 1, color: colors.textSecondary },
    planHeading: { ...textStyles.footnote, fontWeight: fontWeight.medium, color: colors.textSecondary },
    aside: { flexDirection: 'row', alignItems: 'center', gap: spacing.xs },
  }) as const
