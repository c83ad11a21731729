/*
 * Decides from the messages, the queue and the session whether a conversation needs a banner at
 * its end. Reasons for silence are checked first, then an error in the latest row, and last a turn
 * that began but did not end. An error tail is then described: its text, whether a retry makes
 * sense, and whether it reads as an error or an interruption.
 */
import { APP_EXIT_INTERRUPTED_REASON, syntheticTriggerKind } from 'tamber-shared/conversation/continuation-messages'
import { contentRecord, messageContentToPreview } from 'tamber-shared/conversation/message-text'
import type { MessageRow } from 'tamber-shared/records'
import type { InputProjection } from '../../composer/queue/input-projection'
import { parseMobileToolLoopErrorDetails, parseOutputLimitDetails } from '../../presentation/errors/agent-error-details'
import {
  describeNonRetryableAgentError,
  localizeAgentError,
  localizeUnclassifiedAgentError,
  requiresAgentErrorConfigurationChange,
  unclassifiedAgentErrorI18nKey,
} from '../../presentation/errors/agent-errors'
import { latestMessage } from '../../presentation/messages/message-order'
import type { RemoteSession } from '../../store/remote-session'

/** How a conversation ended that did not end well. */
export type SessionTailBannerState =
  | { kind: 'interrupted' }
  | {
      kind: 'error-tail'
      clientId: string
      text: string
      rawError: string
      reason: string | null
      /** The text's key, when only the kind of failure is known. */
      summaryKey?: string
      continueKind: 'error' | 'interrupted'
      retryable: boolean
    }

interface TailInput {
  projection: Pick<InputProjection, 'error' | 'credentialSwitchWait' | 'pendingQueue'>
  isSessionStreaming: boolean
  continuationInFlight: boolean
  messages: readonly MessageRow[]
  /** Something was sent since. */
  isFollowed: boolean
  hiddenErrorClientIds: ReadonlySet<string>
  session: RemoteSession | null
  sessionMetadataSyncedForConnection: boolean
  /**
   * Holds back the plain interruption but not an error tail, which is put away by its client id.
   */
  interruptAcked: boolean
}

/** The error that the conversation ends in, unless the user has put it away. */
function errorTail(messages: readonly MessageRow[]) {
  // Cards the phone itself adds are passed over, so an error just before one is still the end.
  const last = latestMessage(messages, ({ clientId }) => !clientId?.startsWith('mobile-system-'))
  // An error without a client id is left out, as hiding works by that id.
  if (last?.role !== 'error' || !last.clientId) return null
  const content = contentRecord(last.content)
  return content?.dismissed === true ? null : { clientId: last.clientId, content, row: last }
}
export const findErrorTailClientId = (messages: readonly MessageRow[]): string | null =>
  errorTail(messages)?.clientId ?? null

export function resolveSessionTailBanner(input: TailInput): SessionTailBannerState | null {
  const { projection, messages, session } = input
  // The queue has its own word for these.
  if (projection.error || projection.credentialSwitchWait) return null
  if (input.isSessionStreaming || input.continuationInFlight) return null
  // Asked to go on, by this phone or another: it must not do so twice.
  if (projection.pendingQueue.some(({ text }) => syntheticTriggerKind(text) === 'continue')) return null
  const tail = errorTail(messages)
  // A hidden error ends the search: it does not fall through to the interruption check below.
  if (tail) {
    const isHidden = input.isFollowed || input.hiddenErrorClientIds.has(tail.clientId)
    return isHidden ? null : describeErrorTail(tail, session?.source)
  }
  // Until the session is read on this connection, its times may be old and a finished turn could
  // look open.
  if (!input.sessionMetadataSyncedForConnection || input.interruptAcked || !session) return null
  // Missing or unreadable times count as 0, so a session with no start has no open turn. Start 2
  // and end 1 give an interruption; start 2 and end 3 give none, nor does a start at or before the
  // clearing.
  const startedAt = Number(session.activeTurnStartedAt) || 0
  const clearedAt = Date.parse(String(session.clearedAt ?? '')) || 0
  const isOpenTurn = startedAt > (Number(session.lastTurnEndedAt) || 0) && startedAt > clearedAt
  return isOpenTurn ? { kind: 'interrupted' } : null
}

function describeErrorTail(
  { clientId, content, row }: NonNullable<ReturnType<typeof errorTail>>,
  source: unknown,
): SessionTailBannerState {
  const rawError = typeof content?.message === 'string' ? content.message : messageContentToPreview(row.content)
  const reason = typeof content?.reason === 'string' ? content.reason : null
  const toolLoop = parseMobileToolLoopErrorDetails(content?.toolLoop)
  // A lasting failure supplies the text first and also rules out a retry.
  const lasting = describeNonRetryableAgentError(rawError, reason)
  const known = lasting ?? localizeAgentError(reason, toolLoop, rawError, parseOutputLimitDetails(content?.outputLimit))
  // summaryKey is added just when no known text was found; the banner then prefers it to text.
  return {
    ...{ kind: 'error-tail', clientId, rawError, reason },
    text: known ?? localizeUnclassifiedAgentError(rawError, source),
    ...(known === null && { summaryKey: unclassifiedAgentErrorI18nKey(rawError, source) }),
    continueKind: reason === APP_EXIT_INTERRUPTED_REASON ? 'interrupted' : 'error',
    retryable: lasting === null && !requiresAgentErrorConfigurationChange(rawError),
  }
}
