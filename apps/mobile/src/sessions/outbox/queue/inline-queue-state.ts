/*
 * Turns the error fields of an InputProjection into what a queue error notice needs: a localized
 * message, whether a retry is offered, why it is blocked, and when a usage-limit wait ends. The
 * result is computed afresh on each call, and now can be passed in for a fixed clock.
 */
import { i18n } from '@/i18n/i18n'
import { describeAgentAuthError } from '@/labels/errors/remote-error-copy'
import type { InputProjection } from '../../composer/queue/input-projection'
import { inputProjectionErrorI18nKey } from '../../composer/queue/projection-errors'
import {
  describeNonRetryableAgentError,
  localizeAgentError,
  localizeUnclassifiedAgentError,
  requiresAgentErrorConfigurationChange,
} from '../../presentation/errors/agent-errors'

export interface InlineQueueStateOptions {
  projection: InputProjection
  sessionSource?: string | null
  busy: boolean
  readOnlyReason?: string | null
  canContinue: boolean
  now?: Date
}

/** Why a stopped queue stands still, and what may be done about it. */
export function describeInlineQueue(options: InlineQueueStateOptions) {
  const { projection, sessionSource, busy, readOnlyReason, canContinue, now = new Date() } = options
  const { error, errorReason, errorRetryText, toolLoop, outputLimit, usageLimitWait } = projection
  const disabledReason = readOnlyReason || (busy ? i18n.t('message.queuePresentation.row.busy') : undefined)
  // A needed configuration change rules out a retry even with text to resend. Otherwise retry text
  // that is not null allows it, whatever the non-retryable check would say.
  const canRetry =
    !requiresAgentErrorConfigurationChange(error ?? '') &&
    (errorRetryText !== null || describeNonRetryableAgentError(error ?? '', errorReason) === null)
  const hasNothingToSend = errorRetryText === null && !canContinue
  return {
    disabled: busy || Boolean(readOnlyReason),
    disabledReason,
    canRetry,
    retryBlockedReason: disabledReason ?? (hasNothingToSend ? i18n.t('message.queue.noRetryContent') : undefined),
    errorMessage: error && errorText(error),
    resumeTime: error && usageLimitWait ? resumeTimeText(new Date(usageLimitWait.resumeAt), now) : null,
  }

  // The first source with an answer wins, from the classified reason down to the general fallback.
  function errorText(text: string): string {
    const key = inputProjectionErrorI18nKey(text)
    return (
      localizeAgentError(errorReason, toolLoop, text, outputLimit) ??
      (key && i18n.t(key)) ??
      describeAgentAuthError(text) ??
      localizeUnclassifiedAgentError(text, sessionSource)
    )
  }
}

function resumeTimeText(time: Date, now: Date): string {
  // Compares local calendar days, not elapsed time: at 23:50 a resume at 00:10 is 20 minutes away
  // but still gets its month and day.
  const isToday = time.toDateString() === now.toDateString()
  return new Intl.DateTimeFormat(i18n.language, {
    ...(!isToday && { month: 'short', day: 'numeric' }),
    hour: '2-digit',
    minute: '2-digit',
  }).format(time)
}
