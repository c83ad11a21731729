/*
 * Draws the notices for a stopped queue from an InputProjection: the error with its remedies, the
 * wait for a credential switch, and a stop in progress or a pause. InlineQueueSection picks the
 * parts and hands an error to QueueError, which asks describeInlineQueue what may be retried and
 * why not. The resume button and the pill share one touch wrapper that passes busy and disabled on
 * to accessibility. No local state is kept; presses go out through the optional callbacks in the
 * props.
 */
import { Pause, Play, Split } from 'lucide-react-native'
import type { ReactNode } from 'react'
import { type StyleProp, View, type ViewStyle } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { ErrorNotice, ErrorNoticeAction } from '@/ui/notices/error-notice'
import { Spinner } from '@/ui/notices/spinner'
import { Text } from '@/ui/text/text'
import type { InputProjection } from '../../composer/queue/input-projection'
import { AgentErrorDetails } from '../../conversation-view/bubble/agent-error-details'
import { describeInlineQueue } from './inline-queue-state'

interface InlineQueueSectionProps {
  projection: InputProjection
  sessionSource?: string | null
  busy: boolean
  readOnlyReason?: string | null
  /**
   * Without it the resume button still appears but is announced as disabled.
   */
  onResume?: () => void
  onRetryError?: () => void
  /**
   * Its presence matters beyond the press: it makes a retry possible when there is no text left to
   * resend.
   */
  onContinueAfterError?: () => void
  onClearError?: () => void
  onCancelUsageLimitWait?: () => void
  onDiagnose?: (error: { message: string; details: string; reason: string | null }) => void
  onRecoverHistory?: () => void
}

/** Stands under the conversation for as long as what was sent cannot go on by itself. */
export function InlineQueueSection(props: InlineQueueSectionProps) {
  const { projection, busy, readOnlyReason, onResume } = props
  const { error, credentialSwitchWait, queueAbortPending, queuePaused } = projection
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  // The hooks above must run before this return, since React needs the same hook order on every
  // render. Parts can stack, but stopping hides the pause: with an error, a pending abort and a
  // pause at once, the error notice and the abort banner show and the resume button does not.
  if (!error && !credentialSwitchWait && !queueAbortPending && !queuePaused) return null
  return (
    <View style={styles.section} testID="queue.inline.section">
      {error ? <QueueError {...props} error={error} /> : null}
      {credentialSwitchWait ? (
        <Banner icon={<Spinner />} testID="queue.inline.credentialSwitchWaitBanner">
          {t('message.queue.credentialSwitchWait')}
        </Banner>
      ) : null}
      {queueAbortPending ? (
        <Banner icon={<Spinner />} testID="queue.inline.abortBanner">
          {t('message.queue.aborting')}
        </Banner>
      ) : queuePaused ? (
        <Banner
          icon={<Pause size={iconSize.sm} strokeWidth={iconStroke.regular} color={colors.textSecondary} />}
          testID="queue.inline.pausedBanner"
          action={
            <QueueTouchButton
              accessibilityLabel={t('message.queue.resumeSendQueue')}
              busy={busy}
              disabled={busy || Boolean(readOnlyReason)}
              disabledReason={readOnlyReason ?? undefined}
              hitSlop={7}
              onPress={onResume}
              style={styles.resume}
              testID="queue.inline.resumeButton"
            >
              <Play size={iconSize.sm} strokeWidth={iconStroke.medium} color={colors.ctaText} />
              <Text style={styles.resumeText}>{t('message.queue.resume')}</Text>
            </QueueTouchButton>
          }
        >
          {t('message.queue.paused')}
        </Banner>
      ) : null}
    </View>
  )
}

/**
 * Takes the error apart from the projection because the caller has already found it non-empty,
 * which gives a plain string here. That raw text goes to the details and to diagnosis, while the
 * notice itself shows the localized message.
 */
function QueueError({ error, ...props }: InlineQueueSectionProps & { error: string }) {
  const { projection, busy, onRetryError, onContinueAfterError, onClearError, onRecoverHistory, onDiagnose } = props
  const { errorReason, errorRetryText } = projection
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  // canContinue has to match what the retry button can call. With retry text the button uses
  // onRetryError; without it, it prefers onContinueAfterError. When both the text and that
  // callback are missing, retryBlockedReason is set and the button is disabled.
  const state = describeInlineQueue({ ...props, canContinue: onContinueAfterError !== undefined })
  // disabledReason covers read-only and busy, and also governs dismissing and cancelling the wait.
  // retryBlockedReason adds the case of nothing to send, so such an error can still be dismissed.
  const { disabledReason, retryBlockedReason, resumeTime } = state
  const message = state.errorMessage ?? ''
  return (
    <ErrorNotice
      message={message}
      description={onRecoverHistory && t('session.tail.readableHistoryRecoveryDescription')}
      onDismiss={onClearError}
      dismissLabel={t('session.tail.dismissNotice')}
      dismissTestID="queue.inline.clearErrorButton"
      dismissDisabled={Boolean(disabledReason)}
      dismissBusy={busy}
      dismissHint={disabledReason}
      testID="queue.inline.error"
    >
      <AgentErrorDetails
        message={error}
        onDiagnose={onDiagnose && (() => onDiagnose({ message, details: error, reason: errorReason }))}
        actions={
          <>
            {state.canRetry ? (
              <ErrorNoticeAction
                primary
                label={t('message.queue.retrySend')}
                disabled={Boolean(retryBlockedReason)}
                hint={retryBlockedReason}
                busy={busy}
                onPress={errorRetryText ? onRetryError : (onContinueAfterError ?? onRetryError)}
                testID="queue.inline.retryButton"
              />
            ) : null}
            {onRecoverHistory ? (
              <ReadableHistoryRecovery onRecover={onRecoverHistory} busy={busy} disabled={state.disabled} />
            ) : null}
          </>
        }
      />
      {state.canRetry && retryBlockedReason ? (
        <Text style={styles.note} testID="queue.inline.errorDisabledReason">
          {retryBlockedReason}
        </Text>
      ) : null}
      {resumeTime ? (
        <View style={styles.wait} testID="queue.inline.usageLimitWait">
          <Text style={styles.note}>{t('message.queue.usageLimitAutoContinueAt', { time: resumeTime })}</Text>
          {props.onCancelUsageLimitWait ? (
            <ActionPill
              label={t('message.queue.usageLimitAutoContinueCancel')}
              busy={busy}
              disabled={Boolean(disabledReason)}
              disabledReason={disabledReason}
              onPress={props.onCancelUsageLimitWait}
              testID="queue.inline.cancelUsageLimitWaitButton"
            />
          ) : null}
        </View>
      ) : null}
    </ErrorNotice>
  )
}

interface BannerProps {
  icon: ReactNode
  action?: ReactNode
  /**
   * A string rather than nodes, because Banner puts it inside a Text of its own.
   */
  children: string
  testID: string
}
function Banner({ icon, action, children, testID }: BannerProps) {
  const styles = useThemedStyles(createStyles)
  return (
    <View style={styles.banner} testID={testID}>
      {icon}
      <Text style={styles.bannerText}>{children}</Text>
      {action}
    </View>
  )
}

/**
 * Disables itself while busy, so a caller may pass disabled for its own reasons alone.
 */
export function ReadableHistoryRecovery(props: { onRecover: () => void; busy: boolean; disabled: boolean }) {
  const { colors } = useTheme()
  const { t } = useTranslation()
  return (
    <ErrorNoticeAction
      label={t('session.tail.readableHistoryRecovery')}
      icon={<Split size={iconSize.sm} strokeWidth={iconStroke.regular} color={colors.textPrimary} />}
      busy={props.busy}
      disabled={props.busy || props.disabled}
      onPress={props.onRecover}
      testID="session.readableHistoryRecovery"
    />
  )
}

interface QueueTouchButtonProps {
  accessibilityLabel?: string
  busy?: boolean
  disabled?: boolean
  /**
   * Passed on as the accessibility hint, not rendered as text here.
   */
  disabledReason?: string
  hitSlop?: number
  onPress?: () => void
  style?: StyleProp<ViewStyle>
  testID?: string
  children: ReactNode
}
/**
 * busy alone does not set disabled; it is just announced, so callers set disabled as well, as the
 * resume button does. A missing onPress is announced as disabled too, though the disabled prop
 * given to Touchable follows the caller's flag alone.
 */
export function QueueTouchButton({ busy = false, disabled = false, disabledReason, ...props }: QueueTouchButtonProps) {
  return (
    <Touchable
      {...props}
      accessibilityHint={disabledReason}
      accessibilityState={{ busy, disabled: disabled || !props.onPress }}
      disabled={disabled}
      disabledStyle={{ opacity: 0.42 }}
      pressedStyle={{ opacity: 0.72 }}
    />
  )
}

/**
 * The label is both the visible text and the accessibility label. It is set after the spread, so
 * an accessibilityLabel from the caller would be overridden.
 */
export function ActionPill({ label, ...props }: Omit<QueueTouchButtonProps, 'children' | 'style'> & { label: string }) {
  const styles = useThemedStyles(createStyles)
  return (
    <QueueTouchButton {...props} accessibilityLabel={label} style={styles.pill}>
      <Text style={styles.pillText}>{label}</Text>
    </QueueTouchButton>
  )
}

/**
 * The literal types kept by as const let values such as 'row' fit the style types. The resume
 * button is at least 30 high and gets a hitSlop of 7, so its touch height is 30 + 7 + 7 = 44, the
 * same as the banner's minimum height.
 */
const createStyles = (colors: Palette) =>
  ({
    section: { width: '100%', gap: spacing.sm, paddingBottom: spacing.sm },
    banner: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm, minHeight: 44 },
    bannerText: { ...textStyles.footnote, flex: 1, color: colors.textSecondary },
    note: { ...textStyles.footnote, flexShrink: 1, color: colors.textSecondary },
    wait: { flexDirection: 'row', flexWrap: 'wrap', alignItems: 'center', gap: spacing.sm },
    resume: {
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.xs,
      minHeight: 30,
      paddingHorizontal: spacing.md,
      borderRadius: radius.pill,
      backgroundColor: colors.cta,
    },
    resumeText: { ...textStyles.footnote, color: colors.ctaText },
    pill: {
      minHeight: 36,
      justifyContent: 'center',
      paddingHorizontal: spacing.md,
      borderRadius: radius.pill,
      backgroundColor: colors.surfaceChip,
    },
    pillText: { ...textStyles.footnote, color: colors.textPrimary },
  }) as const
