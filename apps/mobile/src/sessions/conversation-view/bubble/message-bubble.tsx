import { TriangleAlert } from 'lucide-react-native'
import { useMemo, useState } from 'react'
import { StyleSheet, View } from 'react-native'
import { formatPresentationTime } from '@/i18n/presentation-localizer'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { ErrorNotice } from '@/ui/error-notice'
import { Text } from '@/ui/text'
import { Touchable } from '@/ui/touchable'
import { isMobileAutoResumeRowInFlight } from '../../conversation/auto-resume'
import type { NormalizedMessage } from '../../conversation/normalized-message'
import { buildMessageContentLayout } from '../../message-content-layout'
import { pendingSendTokens } from '../../outbox/pending-send-text'
import {
  buildMessageActionBarPresentation,
  summarizeMessageBubblePresentation,
} from '../../presentation/message-bubble'
import { imSourceHeaderTitle } from '../../presentation/message-source-labels'
import { formatRemoteMoney } from '../../presentation/remote-money'
import { MobileSystemCard } from '../cards/system-card'
import { clientIdOf } from '../list/item-client-ids'
import { MarkdownBody } from '../markdown/markdown-body'
import type { MessageRowActions, RowProps } from '../row-actions'
import { AgentErrorDetails } from './agent-error-details'
import { AttachmentStrip } from './attachment-strip'
import { CopyButton } from './message-control-button'
import { useCopyText } from './message-copy'
import { SentInlineAtomBody } from './sent-inline-atoms'
import { MessageSourceLabels } from './source-labels'

/** A message of the user is folded beyond this many lines, to this many. */
export const LONG_USER_MESSAGE_VISUAL_LINE_THRESHOLD = 12
export const LONG_USER_MESSAGE_COLLAPSED_LINES = 8
/** What an automation sends is the same each time. */
export const AUTOMATION_USER_MESSAGE_VISUAL_LINE_THRESHOLD = 4
export const AUTOMATION_USER_MESSAGE_COLLAPSED_LINES = 2

/** One message: who sent it, what it says, and what can be done with it. */
export function MessageBubble({ item, actions }: RowProps<'message'>) {
  const { message } = item
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const { isUserAligned } = summarizeMessageBubblePresentation(message)
  const align = isUserAligned ? 'user' : 'agent'
  const { screenWidth } = actions
  const layout = useMemo(() => buildMessageContentLayout({ screenWidth }), [screenWidth])
  const { attachments = [], modelMismatch } = message
  const isError = message.role === 'error'
  const hasBubble = Boolean(message.systemCardType || message.body || message.secondaryBody || message.hookSource)
  return (
    <View style={[styles.row, isUserAligned && styles.userRow]}>
      <MessageSourceLabels message={message} align={align} actions={actions} />
      {attachments.length > 0 ? (
        <AttachmentStrip
          attachments={attachments}
          align={isUserAligned ? 'right' : 'left'}
          layout={layout}
          onOpen={actions.onOpenPayload}
          onResolveRemoteMedia={actions.onResolveRemoteMedia}
        />
      ) : null}
      {message.failedSamplingAttempt ? (
        <Text style={styles.note}>{t('message.renderer.failedSamplingAttempt')}</Text>
      ) : null}
      {isError ? (
        <ErrorMessage message={message} actions={actions} />
      ) : hasBubble ? (
        <View
          style={isUserAligned ? styles.userBubble : styles.answer}
          testID={isUserAligned ? 'message.userBubble' : 'message.agentBubble'}
        >
          <BubbleContent message={message} actions={actions} />
        </View>
      ) : null}
      {modelMismatch && !isUserAligned ? (
        <View style={styles.mismatch} testID="message.modelMismatch">
          <TriangleAlert size={iconSize.sm} strokeWidth={iconStroke.regular} color={colors.statusAccent} />
          <Text numberOfLines={2} style={styles.note}>
            {t('message.renderer.modelMismatch', { ...modelMismatch })}
          </Text>
        </View>
      ) : null}
      {isError || message.systemCardType || actions.intermediateProcess ? null : <MessageActionBar message={message} />}
    </View>
  )
}

function ErrorMessage({ message, actions }: { message: NormalizedMessage; actions: MessageRowActions }) {
  const { body, rawError } = message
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

function BubbleContent({ message, actions }: { message: NormalizedMessage; actions: MessageRowActions }) {
  const styles = useThemedStyles(createStyles)
  const { hookSource, systemCardType, body, secondaryBody } = message
  if (systemCardType) {
    const clientId = clientIdOf(message)
    return (
      <MobileSystemCard
        type={systemCardType}
        data={message.systemCardData ?? {}}
        autoResumeInFlight={isMobileAutoResumeRowInFlight({
          isContinuationTurnOwner: clientId === actions.continuationTurnClientId,
          tamberTurnRunning: actions.tamberTurnRunning === true,
          isLastUserInput: clientId === actions.lastUserInputClientId,
          projectionCapability: actions.continuationInFlightProjectionCapability ?? 'unknown',
        })}
      />
    )
  }
  return (
    <>
      {hookSource ? (
        <View testID="message.hookSource">
          <Text numberOfLines={1} style={styles.note}>
            {[imSourceHeaderTitle(hookSource.im), hookSource.channelName].filter(Boolean).join(' · ')}
          </Text>
        </View>
      ) : null}
      {body ? (
        message.kind === 'user' ? (
          <UserText message={message} actions={actions} />
        ) : (
          <MessageText message={message} actions={actions} />
        )
      ) : null}
      {secondaryBody ? (
        <Text selectable style={styles.secondary}>
          {secondaryBody}
        </Text>
      ) : null}
    </>
  )
}

interface MessageTextProps {
  message: NormalizedMessage
  actions: MessageRowActions
}

function MessageText({ message, actions, text = message.body }: MessageTextProps & { text?: string }) {
  const { screenWidth, onOpenPayload, onOpenSessionLink } = actions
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
      text={text}
    />
  )
}

/** Long messages are folded: the answer is what people come back for. */
function UserText({ message, actions }: MessageTextProps) {
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const { body } = message
  const tokens = useMemo(() => pendingSendTokens(body, message), [body, message])
  const [threshold, collapsedLines] = message.automationOrigin
    ? [AUTOMATION_USER_MESSAGE_VISUAL_LINE_THRESHOLD, AUTOMATION_USER_MESSAGE_COLLAPSED_LINES]
    : [LONG_USER_MESSAGE_VISUAL_LINE_THRESHOLD, LONG_USER_MESSAGE_COLLAPSED_LINES]
  const [expanded, setExpanded] = useState(false)
  const [measured, setMeasured] = useState<{ body: string; height: number } | null>(null)
  const { lineHeight } = textStyles.bodyRelaxed
  const isLong = measured?.body === body && measured.height > threshold * lineHeight + 1
  const isFolded = isLong && !expanded
  return (
    <>
      <View style={isFolded && { maxHeight: collapsedLines * lineHeight, overflow: 'hidden' }}>
        <View
          onLayout={({ nativeEvent }) => {
            const { height } = nativeEvent.layout
            if (measured?.body !== body || Math.abs(measured.height - height) > 1) setMeasured({ body, height })
          }}
        >
          {tokens.some(({ kind }) => kind !== 'text') ? (
            <SentInlineAtomBody
              interactiveAtoms={!isFolded}
              onOpenPayload={actions.onOpenPayload}
              renderText={(text) => <MessageText message={message} actions={actions} text={text} />}
              testID={isFolded ? 'message.collapsedSentInlineAtoms' : undefined}
              tokens={tokens}
            />
          ) : (
            <MessageText message={message} actions={actions} />
          )}
        </View>
      </View>
      {isLong ? (
        <Touchable
          accessibilityLabel={t(`message.renderer.${expanded ? 'collapse' : 'expand'}Message`)}
          hitSlop={12}
          onPress={() => setExpanded(!expanded)}
          style={styles.toggle}
          testID="message.collapseToggle"
        >
          <Text style={styles.toggleText}>{t(`message.renderer.${expanded ? 'collapse' : 'expand'}`)}</Text>
        </Touchable>
      ) : null}
    </>
  )
}

/** Small and quiet below the message; finished answers and the user's own messages have it. */
function MessageActionBar({ message }: { message: NormalizedMessage }) {
  const styles = useThemedStyles(createStyles)
  const { language } = useTranslation()
  const [copyState, copy] = useCopyText(message.body)
  const time = new Date(message.createdAt)
  const isUser = message.kind === 'user'
  if (!isUser && !message.isTurnFinalAssistant) return null
  const cost = message.turnMoney && formatRemoteMoney(message.turnMoney)
  const bar = buildMessageActionBarPresentation({
    isStreaming: message.isStreaming,
    canCopy: Boolean(message.body.trim()),
    hasTime: !Number.isNaN(time.getTime()),
    hasTurnCost: Boolean(cost),
    align: message.align,
  })
  if (bar.items.length === 0) return null
  return (
    <View
      style={[styles.bar, { alignSelf: bar.align === 'right' ? 'flex-end' : 'flex-start' }]}
      testID="message.actionBar"
    >
      {bar.items.map((id) =>
        id === 'copy' ? (
          <CopyButton
            key={id}
            buttonSize={bar.buttonSize}
            iconSize={bar.iconSize}
            onPress={copy}
            state={copyState}
            testID="message.copyButton"
          />
        ) : (
          <Text key={id} style={styles.barText}>
            {id === 'time' ? formatPresentationTime(time, language) : cost}
          </Text>
        ),
      )}
    </View>
  )
}

const createStyles = (colors: Palette) =>
  ({
    row: { gap: spacing.xs, alignItems: 'stretch' },
    userRow: { alignItems: 'flex-end' },
    userBubble: {
      alignSelf: 'flex-end',
      maxWidth: '86%',
      minWidth: 0,
      gap: 6,
      overflow: 'hidden',
      paddingHorizontal: spacing.lg,
      paddingVertical: spacing.md,
      borderRadius: radius.container,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      backgroundColor: colors.ownUserBubble,
    },
    answer: { minWidth: 0, gap: spacing.sm },
    secondary: { ...textStyles.footnote, color: colors.textSecondary },
    note: { ...textStyles.caption, flexShrink: 1, color: colors.textSecondary },
    mismatch: { flexDirection: 'row', alignItems: 'center', gap: spacing.xs },
    toggle: { alignSelf: 'flex-start' },
    toggleText: { ...textStyles.footnote, color: colors.cta },
    bar: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm, minHeight: 24 },
    barText: { ...textStyles.caption, color: colors.textTertiary, fontVariant: ['tabular-nums'] },
  }) as const
