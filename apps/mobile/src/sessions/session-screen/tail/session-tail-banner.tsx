/*
 * Renders the state of a conversation's tail as a notice with its message and actions. The
 * interruption check comes first and decides the wording; an error that is not an interruption
 * also shows its raw text in a details block. Pressing anything just calls back to the parent.
 */
import { useTranslation } from '@/i18n/use-translation'
import { ErrorNotice, ErrorNoticeAction } from '@/ui/notices/error-notice'
import { AgentErrorDetails } from '../../conversation-view/bubble/agent-error-details'
import { ReadableHistoryRecovery } from '../../outbox/queue/inline-queue-section'
import type { SessionTailBannerState } from './tail-state'

interface TailBannerProps {
  state: SessionTailBannerState
  busy: boolean
  onContinue: () => void
  onDismiss: () => void
  /**
   * If absent, both the recovery button and its description are left out.
   */
  onRecoverHistory?: () => void
  onDiagnose?: (error: { message: string; details: string; reason: string | null }) => void
}

/**
 * An error tail may be an interruption too: with continueKind 'interrupted' it reads like a turn
 * that was cut off.
 */
export const isInterruption = (state: SessionTailBannerState): boolean =>
  state.kind === 'interrupted' || state.continueKind === 'interrupted'

/** Says below a conversation why it stopped, and how it goes on. */
export function SessionTailBanner({
  state,
  busy,
  onContinue,
  onDismiss,
  onRecoverHistory,
  onDiagnose,
}: TailBannerProps) {
  const { t } = useTranslation()
  const interrupted = isInterruption(state)
  // Null for interruptions, so their raw error text is not shown and they get no details block.
  const error = state.kind === 'error-tail' && !interrupted ? state : null
  const message = error ? (error.summaryKey ? t(error.summaryKey) : error.text) : t('session.tail.interrupted')
  // Built once and placed once: inside the details block if there is raw error text, else on the
  // notice itself. An error tail that is not retryable gets no continue button.
  const actions = (
    <>
      {state.kind === 'interrupted' || state.retryable ? (
        <ErrorNoticeAction
          primary
          label={t(interrupted ? 'session.tail.continueTask' : 'session.tail.retry')}
          busy={busy}
          disabled={busy}
          onPress={onContinue}
          testID="session.tailBanner.continue"
        />
      ) : null}
      {onRecoverHistory ? <ReadableHistoryRecovery onRecover={onRecoverHistory} busy={busy} disabled={busy} /> : null}
    </>
  )
  return (
    <ErrorNotice
      message={message}
      messageTestID="session.tailBanner.text"
      description={onRecoverHistory && t('session.tail.readableHistoryRecoveryDescription')}
      actions={error?.rawError ? undefined : actions}
      onDismiss={onDismiss}
      dismissLabel={t('session.tail.dismissNotice')}
      dismissTestID="session.tailBanner.dismiss"
      dismissDisabled={busy}
      dismissBusy={busy}
      testID="session.tailBanner"
    >
      {error?.rawError ? (
        <AgentErrorDetails
          message={error.rawError}
          actions={actions}
          onDiagnose={
            onDiagnose && (() => onDiagnose({ message, details: error.rawError ?? '', reason: error.reason }))
          }
        />
      ) : null}
    </ErrorNotice>
  )
}
