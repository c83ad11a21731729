/*
 * Turns the raw text or the reason of a failed agent run into a translated line. Failures with a
 * known reason are looked up by that reason, the rest by the codes found in their text, with a
 * general "reply failed" line as the last resort. A separate check tells whether the same input
 * would fail again. One text can match several patterns, so the order of the checks decides; where
 * a text is localized, subscription account errors come first.
 */
import { i18n } from '@/i18n/i18n'
import {
  isRemoteCompactEncryptedContentError,
  isResponsesLiteParallelToolCallsError,
  localizeSubscriptionAccountError,
  parseAgentErrorCode,
  requiresAgentErrorConfigurationChange as requiresConfigurationChange,
} from '@/labels/errors/agent-error-codes'
import {
  describeAgentAuthError,
  MEMBER_BUDGET_PAUSED_MARKER,
  remoteActionErrorI18nKey,
} from '@/labels/errors/remote-error-copy'
import {
  isReasoningDominatedOutputLimit,
  parseOutputLimitDetails,
  type ToolLoopErrorDetails,
} from './agent-error-details'

/** Another attempt fails until somebody changes a setting. */
export function requiresAgentErrorConfigurationChange(text: string): boolean {
  return text.includes(MEMBER_BUDGET_PAUSED_MARKER) || requiresConfigurationChange(text)
}

export const autoReviewUnavailableGuidanceCode = (source: unknown): string =>
  source === 'wechat' ? 'AUTO_REVIEW_UNAVAILABLE_WECHAT' : 'AUTO_REVIEW_UNAVAILABLE'

export function unclassifiedAgentErrorI18nKey(text: string, source?: unknown): string {
  const limit = /\[REMOTE_AGENT_BUSY\] \[(DEVICE_LIMIT|TOTAL_LIMIT)\]/.exec(text)?.[1]
  // `[REMOTE_AGENT_BUSY] [TOTAL_LIMIT]` gives `session.remoteError.REMOTE_AGENT_TOTAL_LIMIT`. A
  // text that also carries the paused-budget marker skips this, since there the budget is the
  // reason to show.
  if (limit && !text.includes(MEMBER_BUDGET_PAUSED_MARKER)) return `session.remoteError.REMOTE_AGENT_${limit}`
  const isAutoReview = parseAgentErrorCode(text)?.code === 'AUTO_REVIEW_UNAVAILABLE'
  const key = isAutoReview
    ? `session.remoteError.${autoReviewUnavailableGuidanceCode(source)}`
    : remoteActionErrorI18nKey(text)
  // A key without a translation is passed over, so that the user does not see the bare key.
  if (key && i18n.exists(key)) return key
  return isResponsesLiteParallelToolCallsError(text) ? 'session.tail.requestFormatError' : 'session.tail.replyFailed'
}

const subscriptionText = (text: string) => localizeSubscriptionAccountError(text, i18n.t, i18n.language)

export function localizeUnclassifiedAgentError(text: string, source?: unknown): string {
  return subscriptionText(text) ?? i18n.t(unclassifiedAgentErrorI18nKey(text, source))
}

/** A failure that the same input meets again; null when another attempt may help. */
export function describeNonRetryableAgentError(text: string, reason?: unknown): string | null {
  if (text.includes(MEMBER_BUDGET_PAUSED_MARKER)) return i18n.t('session.remoteError.REMOTE_AGENT_MEMBER_BUDGET_PAUSED')
  const signIn = describeAgentAuthError(text)
  if (signIn) return signIn
  if (/thread not found/i.test(text)) return i18n.t('session.tail.codexThreadLost')
  // Has to stand before the next test: `remote compact: invalid_encrypted_content` matches that
  // pattern too, but another attempt may help there.
  if (isRemoteCompactEncryptedContentError(text, reason)) return null
  return /invalid_encrypted_content/i.test(text) ? i18n.t('session.tail.encryptedContentInvalid') : null
}

/**
 * Typed over every kind, so a new kind does not compile until it has a text here.
 */
const LOOP_KEYS: Record<ToolLoopErrorDetails['kind'], string> = {
  consecutive: 'toolUseLoopDetectedConsecutiveWithCount',
  pingpong: 'toolUseLoopDetectedPingPongWithCount',
  rotation: 'toolUseLoopDetectedRotationWithCount',
  contract: 'toolUseLoopDetectedWithCount',
}

/** The text of a failure whose reason is known. */
export function localizeAgentError(
  reason: unknown,
  toolLoop?: ToolLoopErrorDetails | null,
  text = '',
  outputLimit?: unknown,
): string | null {
  // An account error in the text outweighs any reason, even `output-limit`.
  const account = subscriptionText(text)
  if (account) return account
  if (isRemoteCompactEncryptedContentError(text, reason)) return i18n.t('session.tail.remoteCompactEncryptedContent')
  switch (reason) {
    case 'yield-continuation-incomplete':
      return i18n.t('session.tail.executionResultUnavailable')
    case 'output-limit':
      return outputLimitText(outputLimit)
    case 'tool_use_loop_detected':
      // Without parsed details there is no count to fill in, so the plain sentence is used.
      return toolLoop
        ? i18n.t(`session.tail.${LOOP_KEYS[toolLoop.kind]}`, { count: toolLoop.count })
        : i18n.t('session.tail.toolUseLoopDetected')
    default:
      return null
  }
}

function outputLimitText(value: unknown): string {
  const details = parseOutputLimitDetails(value)
  if (!details) return i18n.t('session.tail.outputLimit')
  const usage = details.reasoningTokens === undefined ? 'outputLimitOutputUsage' : 'outputLimitUsage'
  // With 900 of 1,000 tokens spent on reasoning the share is 0.9 and the reasoning sentence closes
  // the text; with 899 it is the ordinary one.
  const closing = isReasoningDominatedOutputLimit(details) ? 'outputLimitReasoning' : 'outputLimit'
  return `${i18n.t(`session.tail.${usage}`, { ...details })} ${i18n.t(`session.tail.${closing}`)}`
}
