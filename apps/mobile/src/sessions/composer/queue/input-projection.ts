/*
 * Turns whatever a host reports about a session's input queue into a complete `InputProjection`.
 * Each member is read by itself, so one that is missing or malformed falls back to null, false or
 * an empty list while the others survive. Queued messages pass through a guard and lose two
 * members on the way. The same function, given null, also makes the shared empty projection.
 */
import { asRecord, readFitting, readMoment, readName, type UnknownRecord } from '@/lib/read-record'
import {
  type OutputLimitDetails,
  parseMobileToolLoopErrorDetails,
  parseOutputLimitDetails,
  type ToolLoopErrorDetails,
} from '../../presentation/errors/agent-error-details'
import { isQueuedRemoteMessage, type QueuedRemoteMessage } from './queued-remote-message'

/** A session's inputs as its computer holds them: what waits, what is locked, and why nothing moves. */
export interface InputProjection {
  sessionId: string
  pendingQueue: readonly QueuedRemoteMessage[]
  steeringQueueClientIds: readonly string[]
  queuePaused: boolean
  queueExpanded: boolean
  queueInteractionLocks: readonly string[]
  queueEditLocks: readonly string[]
  queueAbortPending: boolean
  error: string | null
  errorReason: string | null
  toolLoop: ToolLoopErrorDetails | null
  outputLimit: OutputLimitDetails | null
  /** The host's own; passed on unread. */
  recovery: unknown
  errorRetryText: string | null
  errorCanContinue: boolean
  autoResumePending: UnknownRecord | null
  /**
   * Null both when the host sends null and when it sends nothing; the capability below tells these
   * apart.
   */
  continuationTurnClientId: string | null
  /** Older hosts say nothing of continuing turns. */
  continuationInFlightProjectionCapability: 'unknown' | 'supported' | 'legacy'
  credentialSwitchWait: { clientId?: string; blockedBySessionIds: readonly string[] } | null
  usageLimitWait: { resumeAt: number } | null
}

const texts = (value: unknown): string[] => readFitting(value, readName)

/**
 * `sessionId` is used only when the record names none. Flags must be exactly `true`: a 1 or the
 * string "true" reads as false.
 */
export function normalizeInputProjection(raw: unknown, sessionId = ''): InputProjection {
  // Kept apart from `record` because the capability needs to know whether there was an answer at
  // all: null gives 'unknown', `{}` gives 'legacy', and `{ continuationTurnClientId: null }` gives
  // 'supported'.
  const known = asRecord(raw)
  const record = known ?? {}
  return {
    sessionId: readName(record.sessionId) ?? sessionId,
    pendingQueue: readFitting(record.pendingQueue, readQueued),
    steeringQueueClientIds: texts(record.steeringQueueClientIds),
    queuePaused: record.queuePaused === true,
    queueExpanded: record.queueExpanded === true,
    queueInteractionLocks: texts(record.queueInteractionLocks),
    queueEditLocks: texts(record.queueEditLocks),
    queueAbortPending: record.queueAbortPending === true,
    error: readName(record.error),
    errorReason: readName(record.errorReason),
    toolLoop: parseMobileToolLoopErrorDetails(record.toolLoop),
    outputLimit: parseOutputLimitDetails(record.outputLimit),
    recovery: record.recovery ?? null,
    errorRetryText: readName(record.errorRetryText),
    errorCanContinue: record.errorCanContinue === true,
    autoResumePending: asRecord(record.autoResumePending),
    continuationTurnClientId: readName(record.continuationTurnClientId),
    continuationInFlightProjectionCapability: !known
      ? 'unknown'
      : Object.hasOwn(known, 'continuationTurnClientId')
        ? 'supported'
        : 'legacy',
    credentialSwitchWait: readCredentialWait(record.credentialSwitchWait),
    usageLimitWait: readUsageWait(record.usageLimitWait),
  }
}

/**
 * Built while the module loads, so the `texts` constant has to stand above this line; the readers
 * below are hoisted function declarations. The freeze is shallow: the lists inside are shared and
 * must not be changed in place.
 */
export const EMPTY_INPUT_PROJECTION: InputProjection = Object.freeze(normalizeInputProjection(null))

/** References that only the computer may vouch for never reach the phone's own queue. */
function readQueued(value: unknown): QueuedRemoteMessage | null {
  if (!isQueuedRemoteMessage(value)) return null
  // Takes the two members off the top level only; nested records such as `chatMessage` go on as
  // they came.
  const { trustedSessionReferenceContexts: _, sessionReferencesRequireTrustedSnapshot: __, ...message } = value
  return message as QueuedRemoteMessage
}

function readCredentialWait(value: unknown): InputProjection['credentialSwitchWait'] {
  const record = asRecord(value)
  const blockedBySessionIds = texts(record?.blockedBySessionIds)
  // A wait that names no blocking session counts as no wait, even if it carries a `clientId`.
  if (blockedBySessionIds.length === 0) return null
  const clientId = readName(record?.clientId)
  return { ...(clientId && { clientId }), blockedBySessionIds }
}

function readUsageWait(value: unknown): InputProjection['usageLimitWait'] {
  const resumeAt = readMoment(asRecord(value)?.resumeAt)
  // A `resumeAt` of 0 is dropped like a missing one.
  return resumeAt ? { resumeAt } : null
}
