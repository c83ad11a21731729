import { useEffect, useState } from 'react'
import { StyleSheet, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { radius, spacing, textStyles } from '@/theme/tokens'
import { Spinner } from '@/ui/spinner'
import { Text } from '@/ui/text'
import { Touchable } from '@/ui/touchable'
import { LOCAL_SEND_STATUS_DELAY_MS, localSendStartedAt } from '../../outbox/local-sends'
import type { PendingSendItem } from '../../outbox/pending-send-item'
import {
  isPendingSendItemInteractive,
  isPendingSendItemSelected,
  pendingSendSpins,
} from '../../outbox/pending-send-items'
import type { PendingSendActions } from '../../outbox/use-pending-send-actions'
import type { RowProps } from '../row-actions'
import { AttachmentThumbStrip } from './attachment-thumb-strip'
import { QueuedSendMenu } from './queued-send-menu'

/** An input on its way. It looks like the message that will take its place, with its state below. */
export function PendingSendBubble({ item, actions }: RowProps<'pending_send'>) {
  const styles = useThemedStyles(createStyles)
  const { pendingSend } = actions
  const { clientId, text, sentInlineTokens, thumbs, fileNames, source } = item
  const isSelected = isPendingSendItemSelected(item, pendingSend?.selectedClientId ?? null)
  const shown = sentInlineTokens.some(({ kind }) => kind === 'pasted')
    ? sentInlineTokens
        .map((token) => (token.kind === 'pasted' ? token.display : 'text' in token ? token.text : ''))
        .join('')
    : text
  return (
    <View style={styles.row} testID="message.pendingSend">
      {source ? <Text style={styles.note}>{source.label}</Text> : null}
      <AttachmentThumbStrip
        thumbs={thumbs}
        resolveRemoteMedia={actions.onResolveRemoteMedia}
        onOpenImage={actions.onOpenPayload}
        onRetry={pendingSend && (() => pendingSend.onRetryOutbox(clientId))}
      />
      {fileNames.length > 0 ? <Text style={styles.note}>{fileNames.join(', ')}</Text> : null}
      {shown ? (
        <Touchable
          accessibilityLabel={shown}
          accessibilityState={{ expanded: isSelected }}
          disabled={!pendingSend || !isPendingSendItemInteractive(item)}
          onPress={() => pendingSend?.onSelect(isSelected ? null : clientId)}
          style={styles.bubble}
          testID="message.userBubble"
        >
          <Text style={styles.text}>{shown}</Text>
        </Touchable>
      ) : null}
      <PendingSendStatus item={item} pendingSend={pendingSend} isSelected={isSelected} />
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
  const isSettled = useIsPastQuietStart(item)
  if (phase === 'queued' && pendingSend) return <QueuedSendMenu item={item} actions={pendingSend} />
  const canWithdraw = isSelected && queueIndex === null && phase !== 'settling'
  if (!isSettled && !isFailed && !canWithdraw) return null
  return (
    <View style={styles.status}>
      {pendingSendSpins(phase) ? <Spinner /> : null}
      <Text style={[styles.note, isFailed && styles.failed]} testID={`pendingSend.status.${phase}`}>
        {errorText ?? t(`message.queue.phase.${item.waitingFor === 'connection' ? 'offline' : phase}`)}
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

/** Most inputs arrive within a blink: a state that came and went would only flicker. */
function useIsPastQuietStart({ key, waitingFor, sentAt }: PendingSendItem): boolean {
  const startedAt = localSendStartedAt(key) ?? sentAt
  const left =
    startedAt === undefined || waitingFor === 'computer' ? 0 : startedAt + LOCAL_SEND_STATUS_DELAY_MS - Date.now()
  const [, draw] = useState(0)
  useEffect(() => {
    if (left <= 0) return
    const timer = setTimeout(() => draw((count) => count + 1), left)
    return () => clearTimeout(timer)
  }, [left])
  return left <= 0
}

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

const createStyles = (colors: Palette) =>
  ({
    row: { alignItems: 'flex-end', gap: spacing.xs },
    bubble: {
      alignSelf: 'flex-end',
      maxWidth: '86%',
      minWidth: 0,
      paddingHorizontal: spacing.lg,
      paddingVertical: spacing.md,
      borderRadius: radius.container,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      backgroundColor: colors.ownUserBubble,
    },
    text: { ...textStyles.bodyRelaxed, color: colors.textPrimary },
    status: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm, minHeight: 24 },
    note: { ...textStyles.caption, flexShrink: 1, color: colors.textTertiary },
    failed: { color: colors.errorText },
    action: { ...textStyles.caption, color: colors.textSecondary },
    primary: { color: colors.cta },
    disabled: { opacity: 0.42 },
  }) as const
