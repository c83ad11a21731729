/*
 * Finds session links in an input's text, reads the linked messages from the computers that hold
 * them, and attaches them to the input for the target computer. The prepare function runs the
 * steps in order: strip old side channels, ask the target whether it takes context, then resolve
 * the links one by one under shared budgets. Failures travel as MobileSessionReferenceError, whose
 * code helps decide the outcome: the call rejects, the text goes out alone, or, for a steered
 * input, the stored item is kept as it was.
 */
import { HOST } from 'tamber-shared/channels'
import { resolveSessionLinkDeviceId } from 'tamber-shared/links'
import type { QueuedTextMessage } from 'tamber-shared/records'
import { errorCode, errorMessage } from '@/lib/coded-error'
import { log } from '@/lib/log'
import { asRecord, readNumber } from '@/lib/read-record'
import {
  agentInputMessageReferenceKey,
  collectInlineMessageReferenceKeys,
} from '../../composer/references/agent-input-references'
import {
  createSessionLinkPattern,
  parseSessionDeepLinkUrl,
  trimSessionLinkMatch,
} from '../../rich-text/links/session-links'
import { fitSerializedPayloadBudget, MAX_MOBILE_REFERENCE_TOKENS } from './session-reference-budget'
import { resolveRemoteReference } from './session-reference-context'
import { MAX_MOBILE_REFERENCE_MESSAGES, MAX_MOBILE_SESSION_REFERENCES } from './session-reference-metadata'
import {
  type MobileSessionReference,
  MobileSessionReferenceError,
  type SessionReferenceContext,
  type SourceInvoke,
} from './session-reference-types'

export const MAX_MOBILE_REFERENCE_ID_LENGTH = 256

export const mobileSessionReferenceMetadataKey = (sessionId: string, messageClientId?: string): string =>
  agentInputMessageReferenceKey(sessionId, messageClientId ?? '')
const keyOf = ({ sessionId, messageClientId }: MobileSessionReference) =>
  mobileSessionReferenceMetadataKey(sessionId, messageClientId)

export function extractMobileSessionReferences(
  text: string,
  listedDeviceIdOf: (sessionId: string) => string | null | undefined,
  hints: readonly MobileSessionReference[] = [],
): MobileSessionReference[] {
  const found = new Map<string, MobileSessionReference>()
  for (const [match] of text.matchAll(createSessionLinkPattern())) {
    const link = parseSessionDeepLinkUrl(trimSessionLinkMatch(match))
    if (!link || found.has(keyOf(link))) continue
    const { sessionId, messageClientId } = link
    // A hint for the very same link wins, the latest first; otherwise the first hint for the
    // session will do, whichever message it names, since only the device is taken from it. Hints
    // without a deviceId are passed over.
    const hint =
      hints.findLast((known) => known.deviceId && keyOf(known) === keyOf(link)) ??
      hints.find((known) => known.deviceId && known.sessionId === sessionId)
    const listedDeviceId = listedDeviceIdOf(sessionId) ?? undefined
    // A hint counts only when the link and the listing yield no device.
    const deviceId = resolveSessionLinkDeviceId({ linkedDeviceId: link.deviceId, listedDeviceId }) ?? hint?.deviceId
    found.set(keyOf(link), { sessionId, ...(messageClientId && { messageClientId }), ...(deviceId && { deviceId }) })
  }
  return [...found.values()]
}

const invalid = (text: string) => new MobileSessionReferenceError('SESSION_REFERENCE_INVALID', text)

/** One after the other: what a short session leaves of the budgets is for those that follow. */
export async function resolveMobileSessionReferences(
  references: readonly MobileSessionReference[],
  invoke: SourceInvoke,
  { inlineMessageKeys }: { inlineMessageKeys?: ReadonlySet<string> } = {},
): Promise<SessionReferenceContext[]> {
  if (references.length > MAX_MOBILE_SESSION_REFERENCES)
    throw invalid(`A message can reference at most ${MAX_MOBILE_SESSION_REFERENCES} sessions`)
  let messagesLeft = MAX_MOBILE_REFERENCE_MESSAGES
  let tokensLeft = MAX_MOBILE_REFERENCE_TOKENS
  const contexts: SessionReferenceContext[] = []
  const anchors: number[] = []
  for (const [at, reference] of references.entries()) {
    const { sessionId, messageClientId = '', deviceId = '' } = reference
    if (sessionId.trim() === '') throw invalid('Session reference is missing sessionId')
    if ([sessionId, messageClientId, deviceId].some((id) => id.length > MAX_MOBILE_REFERENCE_ID_LENGTH))
      throw invalid('Session reference identifier is too long')
    const toGo = references.length - at
    // An even split of what is left among the links still to come, this one included. With 3 links
    // and 20 messages the first may take 6; if it uses 2, 18 are left and the second may take 9.
    // The lower bound of 1 keeps a request from asking for nothing.
    const share = (left: number) => Math.max(1, Math.floor(left / toGo))
    // The anchor is left out only when the link names a message and its key is in the set; a link
    // to a whole session never excludes anything.
    const excludeAnchor = messageClientId !== '' && inlineMessageKeys?.has(keyOf(reference)) === true
    const resolved = await resolveRemoteReference(invoke, reference, share(messagesLeft), share(tokensLeft), {
      excludeAnchor,
    })
    contexts.push(resolved.context)
    anchors.push(resolved.anchorAt)
    messagesLeft -= resolved.context.messageCount
    tokensLeft -= resolved.usedTokens
  }
  // anchors and contexts run in parallel by index, so both must be filled in the same order. The
  // shares were set link by link; this last fit looks at all of them together in serialized form.
  return contexts.length > 0 ? fitSerializedPayloadBudget(contexts, anchors) : []
}

async function assertMobileTargetSessionReferenceCapability(invoke: SourceInvoke, deviceId: string): Promise<void> {
  const unsupported = () =>
    new MobileSessionReferenceError(
      'SESSION_REFERENCE_UNSUPPORTED',
      'The target device version does not support session references',
    )
  let answer: ReturnType<typeof asRecord>
  try {
    answer = asRecord(await invoke(deviceId, HOST.sessionReferenceCapability.channel, []))
  } catch (error) {
    const code = errorCode(error) ?? ''
    if (code === 'CHANNEL_NOT_ALLOWED' || code === 'DEVICE_LINK_CHANNEL_NOT_ALLOWED') throw unsupported()
    if (code === 'ACCESS_REVOKED' || code === 'REMOTE_DISABLED')
      throw new MobileSessionReferenceError(
        'SESSION_REFERENCE_ACCESS_DENIED',
        'The target device denied access to session references',
      )
    // An error without one of the codes above ends up here, so an unknown failure counts as
    // offline and not as a refusal.
    throw new MobileSessionReferenceError(
      'SESSION_REFERENCE_OFFLINE',
      `The target device is unavailable: ${errorMessage(error)}`,
    )
  }
  // This has to stand outside the try: thrown inside, the error would be caught there and turned
  // into SESSION_REFERENCE_OFFLINE, and the input would be held back instead of going out as text.
  if (answer?.supported !== true || readNumber(answer.version, 1) === null) throw unsupported()
}

/** Without what only the phone may vouch for: links travel as text alone. */
export function stripMobileSessionReferenceSideChannels(item: QueuedTextMessage): QueuedTextMessage {
  const {
    sessionRefs: _refs,
    trustedSessionReferenceContexts: _contexts,
    sessionReferencesRequireTrustedSnapshot: _snapshot,
    ...rest
  } = item
  return rest as QueuedTextMessage
}

function warnMobileSessionReferenceFallback(phase: string, error: unknown): void {
  const code = error instanceof MobileSessionReferenceError ? error.code : 'UNKNOWN'
  const text = '[session-references] trusted history unavailable; preserving raw link text'
  log('warn', 'outbox', text, { phase, code })
}

/**
 * Being offline or refused says nothing against a snapshot read earlier; with the other codes, or
 * a foreign error, the snapshot is dropped.
 */
export const canFallbackToStoredMobileSessionReferenceSnapshot = (error: unknown): boolean =>
  error instanceof MobileSessionReferenceError &&
  (error.code === 'SESSION_REFERENCE_OFFLINE' || error.code === 'SESSION_REFERENCE_ACCESS_DENIED')

async function prepare(
  item: QueuedTextMessage,
  invoke: SourceInvoke,
  listedDeviceIdOf: (sessionId: string) => string | null | undefined,
  targetDeviceId: string,
  mayKeepSnapshot: boolean,
): Promise<QueuedTextMessage> {
  const hints = Array.isArray(item.sessionRefs) ? (item.sessionRefs as MobileSessionReference[]) : []
  const sessionRefs = extractMobileSessionReferences(item.text, listedDeviceIdOf, hints)
  const stripped = stripMobileSessionReferenceSideChannels(item)
  if (sessionRefs.length === 0) return stripped
  try {
    await assertMobileTargetSessionReferenceCapability(invoke, targetDeviceId)
  } catch (error) {
    // Only a target that cannot take context lets the text go out alone. Offline or denied is
    // thrown on, so the caller still has the input to try again.
    if (!(error instanceof MobileSessionReferenceError) || error.code !== 'SESSION_REFERENCE_UNSUPPORTED') throw error
    warnMobileSessionReferenceFallback('target-capability', error)
    return stripped
  }
  try {
    const inlineMessageKeys = collectInlineMessageReferenceKeys(item.agentReferences)
    const contexts = await resolveMobileSessionReferences(sessionRefs, invoke, { inlineMessageKeys })
    return { ...stripped, sessionRefs, trustedSessionReferenceContexts: contexts }
  } catch (error) {
    // One link that fails here costs all links their contexts, as resolving is all or nothing.
    // With mayKeepSnapshot and a fitting code, the untouched item goes back with its earlier side
    // channels; otherwise the stripped one does.
    const keepsSnapshot = mayKeepSnapshot && canFallbackToStoredMobileSessionReferenceSnapshot(error)
    warnMobileSessionReferenceFallback(keepsSnapshot ? 'stored-snapshot' : 'source-resolution', error)
    return keepsSnapshot ? item : stripped
  }
}

/** An input with what its links point to, for the agent on the target computer. A link that cannot be read stays a link. */
export const prepareMobileQueuedSessionReferences = (
  item: QueuedTextMessage,
  invoke: SourceInvoke,
  listedDeviceIdOf: (sessionId: string) => string | null | undefined,
  targetDeviceId: string,
): Promise<QueuedTextMessage> => prepare(item, invoke, listedDeviceIdOf, targetDeviceId, false)

/** For an input that waits on the computer already and may carry what was read before. */
export const prepareMobileQueuedSessionReferencesForSteer = (
  item: QueuedTextMessage,
  invoke: SourceInvoke,
  listedDeviceIdOf: (sessionId: string) => string | null | undefined,
  targetDeviceId: string,
): Promise<QueuedTextMessage> => prepare(item, invoke, listedDeviceIdOf, targetDeviceId, true)
