/*
 * Draws an input that is still being sent, with its pictures, files, quote and text above a line
 * that tells its state. The pendingSend actions come from the row's actions and are optional:
 * without them the same content is drawn, but nothing can be selected, retried or withdrawn.
 * Touching the bubble toggles the selection, and that decides whether the status line offers to
 * cancel. The status line itself stays blank for a short time after sending, and a timer redraws
 * it when that time is over.
 */
import { useContext, useEffect, useMemo, useState } from 'react'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { withKeys } from '@/lib/with-keys'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { spacing, textStyles } from '@/theme/tokens'
import { useUserBubbleTint } from '@/theme/user-bubble/use-user-bubble-appearance'
import { userBubbleBox } from '@/theme/user-bubble/user-bubble-box'
import { Touchable } from '@/ui/buttons/touchable'
import { Spinner } from '@/ui/notices/spinner'
import { SpokenHeading } from '@/ui/text/spoken-heading'
import { Text } from '@/ui/text/text'
import { buildMessageContentLayout } from '../../message-content-layout'
import { LOCAL_SEND_STATUS_DELAY_MS, localSendStartedAt } from '../../outbox/pending/local-sends'
import type { PendingSendItem } from '../../outbox/pending/pending-send-item'
import {
  isPendingSendItemInteractive,
  isPendingSendItemSelected,
  pendingSendSpins,
} from '../../outbox/pending/pending-send-items'
import type { PendingSendActions } from '../../outbox/pending/use-pending-send-actions'
import { FileChip } from '../bubble/attachment-strip'
import { UserText } from '../bubble/user-text'
import { MessagePartsContext } from '../message-parts'
import type { RowProps } from '../row-actions'
import { AttachmentThumbStrip } from './attachment-thumb-strip'
import { QueuedSendMenu } from './queued-send-menu'

/**
 * An input on its way. It looks like the message that will take its place, down to the height of what stands below it:
 * nothing moves when that comes.
 */
export function PendingSendBubble({ item, actions }: RowProps<'pending_send'>) {
  const styles = useThemedStyles(createStyles)
  const ownTint = useUserBubbleTint()
  const { t } = useTranslation()
  const { pendingSend } = actions
  const { key, clientId, text, sentInlineTokens, thumbs, fileNames, source } = item
  const parts = useContext(MessagePartsContext)
  // The quote is drawn by a component from the context, so without a provider it is dropped. An
  // input without text then gets no bubble at all.
  const replyQuote = parts && item.replyQuote
  const { screenWidth } = actions
  const layout = useMemo(() => buildMessageContentLayout({ screenWidth }), [screenWidth])
  const isSelected = isPendingSendItemSelected(item, pendingSend?.selectedClientId ?? null)
  // Only a person counts as another author. An automation still has its label shown above, but the
  // spoken heading says that you said it, and the bubble keeps your own tint.
  const author = source?.kind === 'person' ? source.label : null
  return (
    <View style={styles.row} testID="message.pendingSend">
      <SpokenHeading>
        {author ? t('message.renderer.authorSaid', { name: author }) : t('message.renderer.youSaid')}
      </SpokenHeading>
      {source ? <Text style={styles.note}>{source.label}</Text> : null}
      <AttachmentThumbStrip
        thumbs={thumbs}
        layout={layout}
        resolveRemoteMedia={actions.onResolveRemoteMedia}
        onOpenImage={actions.onOpenPayload}
        onRetry={pendingSend && (() => pendingSend.onRetryOutbox(clientId))}
      />
      {withKeys(fileNames, (name) => name).map(({ key, item: name }) => (
        <FileChip key={key} layout={layout} name={name} presentationOnly />
      ))}
      {text || replyQuote ? (
        <Touchable
          accessibilityLabel={text}
          accessibilityState={{ expanded: isSelected }}
          disabled={!pendingSend || !isPendingSendItemInteractive(item)}
          disabledStyle={null}
          onPress={() => pendingSend?.onSelect(isSelected ? null : clientId)}
          style={[styles.bubble, !author && ownTint]}
          testID="message.userBubble"
        >
          {replyQuote ? <parts.Quote quote={replyQuote} /> : null}
          <UserText
            body={text}
            tokens={sentInlineTokens}
            itemKey={key}
            clientId={clientId}
            isAutomatic={source?.kind === 'automation'}
            actions={actions}
          />
        </Touchable>
      ) : null}
      <View style={parts && { minHeight: parts.buttonsHeight }}>
        <PendingSendStatus item={item} pendingSend={pendingSend} isSelected={isSelected} />
      </View>
    </View>
  )
}

interface PendingSendStatusProps {
  item: PendingSendItem
  pendingSend?: PendingSendActions
  isSelected: boolean
}

function PendingSendStatus({ item, pendingSend, isSelected }: PendingSendStatusProps) {
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const { clientId, phase, queueIndex, errorText } = item
  const isFailed = phase === 'failed'
  // Called before the early returns below, since a hook must run at every render.
  const isSettled = useIsPastQuietStart(item)
  // Cancelling from here goes to the outbox, so it is offered only while the input has no place in
  // the queue and is not settling. A failed input can be removed without being selected.
  const canWithdraw = isSelected && queueIndex === null && phase !== 'settling'
  // A queued input gets its menu at once, without the quiet start. Lacking actions, it falls
  // through to the plain text below.
  if (phase === 'queued' && pendingSend)
    return (
      <View style={styles.status}>
        <QueuedSendMenu item={item} actions={pendingSend} />
      </View>
    )
  // Failure and a selected input that can be withdrawn break the silence early, because the user
  // has something to do there.
  if (!isSettled && !isFailed && !canWithdraw) return <View style={styles.status} />
  return (
    <View style={styles.status}>
      {pendingSendSpins(phase) ? <Spinner /> : null}
      <Text style={[styles.note, isFailed && styles.failed]} testID={`pendingSend.status.${phase}`}>
        {errorText ?? t(`message.queue.phase.${stateOf(item)}`)}
      </Text>
      {isFailed && pendingSend ? (
        <StatusAction
          primary
          label={t('message.queue.retrySend')}
          onPress={() => pendingSend.onRetryOutbox(clientId)}
          testID="pendingSend.retry"
        />
      ) : null}
      {(isFailed || canWithdraw) && pendingSend ? (
        <StatusAction
          label={t('message.queue.cancelSend')}
          onPress={() => pendingSend.onRemoveOutbox(clientId)}
          testID="pendingSend.remove"
        />
      ) : null}
    </View>
  )
}

/**
 * What the input waits for outranks its phase: one that waits for the connection reads as offline
 * whatever its phase is. An errorText replaces this wording altogether.
 */
const stateOf = ({ phase, waitingFor }: PendingSendItem) =>
  waitingFor === 'connection' ? 'offline' : waitingFor === 'earlier input' ? 'queued' : phase

/** Most inputs arrive within a blink: a state that came and went would only flicker. */
function useIsPastQuietStart({ key, waitingFor, sentAt }: PendingSendItem): boolean {
  // The start noted on this phone is preferred to sentAt.
  const startedAt = localSendStartedAt(key) ?? sentAt
  // Milliseconds of silence that remain. If the delay were 500 and the send began 200 ago, left
  // would be 300; after 600 it would be -100, and the state shows. An unknown start, or waiting
  // for the computer, gives 0, so the state is shown immediately.
  const left =
    startedAt === undefined || waitingFor === 'computer' ? 0 : startedAt + LOCAL_SEND_STATUS_DELAY_MS - Date.now()
  // The count itself means nothing: raising it forces a render, in which left is worked out anew
  // from the clock.
  const [, draw] = useState(0)
  useEffect(() => {
    if (left <= 0) return
    const timer = setTimeout(() => draw((count) => count + 1), left)
    return () => clearTimeout(timer)
  }, [left])
  return left <= 0
}

/**
 * The field busy is only reported to accessibility services; to block presses, disabled must be
 * set as well. The disabledReason is likewise spoken as a hint and not drawn.
 */
interface StatusActionProps {
  label: string
  onPress: () => void
  busy?: boolean
  disabled?: boolean
  disabledReason?: string
  primary?: boolean
  testID?: string
}

export function StatusAction({ label, onPress, busy, disabled, disabledReason, primary, testID }: StatusActionProps) {
  const styles = useThemedStyles(createStyles)
  return (
    <Touchable
      accessibilityLabel={label}
      accessibilityHint={disabledReason}
      accessibilityState={{ disabled, busy }}
      disabled={disabled}
      hitSlop={8}
      onPress={onPress}
      testID={testID}
    >
      <Text style={[styles.action, primary && styles.primary, disabled && styles.disabled]}>{label}</Text>
    </Touchable>
  )
}

/**
 * The status style reserves 24 even without children, so text that fits this height can appear
 * after the quiet start without moving the rows.
 */
const createStyles = (colors: Palette) =>
  ({
    row: { alignItems: 'flex-end', gap: spacing.xs },
    bubble: { ...userBubbleBox(colors), gap: 6, overflow: 'hidden' },
    status: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm, minHeight: 24 },
    note: { ...textStyles.caption, flexShrink: 1, color: colors.textTertiary },
    failed: { color: colors.errorText },
    action: { ...textStyles.caption, color: colors.textSecondary },
    primary: { color: colors.cta },
    disabled: { opacity: 0.42 },
  }) as const
