/*
 * Connects the queue's stored state and the screen's actions to the section that displays them.
 * Resuming, retrying and clearing go straight to the queue, while continuing after an error is
 * handled here: it sends a fixed prompt through continueSession and reports a failure on the
 * screen's error line.
 */
import { useState } from 'react'
import { CONTINUE_AFTER_ERROR_PROMPT } from 'tamber-shared/conversation/continuation-messages'
import { useTranslation } from '@/i18n/use-translation'
import { canContinueFailedTurn } from '@/labels/errors/agent-error-codes'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import { readText } from '@/lib/read-record'
import { InlineQueueSection } from '../../outbox/queue/inline-queue-section'
import { useSessionInputProjection, useSessionRunning } from '../../store/use-session-store'
import { useSessionScreen } from '../session-screen-context'
import type { useSessionSends } from '../use-session-sends'
import { continueSession } from './continue-session'
import { useErrorDiagnosis } from './use-error-diagnosis'
import { useHistoryRecovery } from './use-history-recovery'

/** Says why what was sent does not go on, and what can be done about it. */
export function SessionQueueNotice({
  queue,
  busy,
}: {
  queue: ReturnType<typeof useSessionSends>['queue']
  busy: boolean
}) {
  const { t } = useTranslation()
  const screen = useSessionScreen()
  const { place, session, errorLine, sync } = screen
  const projection = useSessionInputProjection(place.sessionId)
  const diagnose = useErrorDiagnosis(screen)
  const recoverHistory = useHistoryRecovery(screen, projection.error)
  const [isContinuing, setContinuing] = useState(false)
  // Depends on the running state as well as the error, so the offer changes when the agent starts
  // or stops, even if the projection stays the same.
  const canContinue = canContinueFailedTurn({
    ...{ error: projection.error, retryText: projection.errorRetryText, hostCanContinue: projection.errorCanContinue },
    running: useSessionRunning(place.sessionId),
  })
  const continueQueueError = async () => {
    // Nothing is sent until the computer's state has been read on this connection; the user is
    // told to retry instead.
    if (!session || !sync.isSyncedForConnection) return errorLine.set(t('session.screen.sessionNotSyncedRetry'))
    setContinuing(true)
    errorLine.set(null)
    // The failure is caught within the awaited chain, so the busy mark below is lifted either way.
    await continueSession({ ...screen, session }, CONTINUE_AFTER_ERROR_PROMPT).catch((error) =>
      errorLine.set(humanizeRemoteError(error)),
    )
    setContinuing(false)
  }
  return (
    <InlineQueueSection
      projection={projection}
      sessionSource={readText(session?.source)}
      busy={busy || isContinuing}
      onResume={queue.resume}
      onRetryError={queue.retryError}
      onContinueAfterError={canContinue ? () => void continueQueueError() : undefined}
      onClearError={queue.clearError}
      onCancelUsageLimitWait={queue.cancelUsageWait}
      onDiagnose={diagnose}
      onRecoverHistory={recoverHistory}
    />
  )
}
