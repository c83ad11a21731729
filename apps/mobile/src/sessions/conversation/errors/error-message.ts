/*
 * Makes the system message for a failed turn out of its row, choosing the wording from the error's
 * text, reason and details.
 */
import { contentRecord, messageContentToPreview } from 'tamber-shared/conversation/message-text'
import type { MessageRow } from 'tamber-shared/records'
import { readText } from '@/lib/read-record'
import { redactSensitiveText } from '@/lib/redaction'
import { parseMobileToolLoopErrorDetails } from '../../presentation/errors/agent-error-details'
import {
  describeNonRetryableAgentError,
  localizeAgentError,
  localizeUnclassifiedAgentError,
} from '../../presentation/errors/agent-errors'
import { messageBase } from '../messages/message-base'
import type { NormalizedMessage } from '../messages/normalized-message'

/** A failed turn in words, its own text kept without secrets. */
export function errorMessage(row: MessageRow, sessionSource?: string): NormalizedMessage {
  const content = contentRecord(row.content)
  // The error's own message is preferred; without one, a preview of the whole content takes its
  // place.
  const text = readText(content?.message) ?? messageContentToPreview(content ?? row.content)
  const toolLoop = parseMobileToolLoopErrorDetails(content?.toolLoop)
  // The order goes from the particular to the general: each step is tried only when the one before
  // gives null or undefined, and the unclassified wording comes last.
  const body =
    describeNonRetryableAgentError(text, content?.reason) ??
    localizeAgentError(content?.reason, toolLoop, text, content?.outputLimit) ??
    localizeUnclassifiedAgentError(text, sessionSource)
  return { ...messageBase(row), kind: 'system', label: 'error', body, rawError: redactSensitiveText(text) }
}
