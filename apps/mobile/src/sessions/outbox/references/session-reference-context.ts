/*
 * Builds the context for one session reference by asking the source device. The session row comes
 * first, since its clearedAt bounds the history reads; then a window is read, either the latest
 * messages or those around an anchor; last, that window is fitted to the token budget. Both kinds
 * of window run from oldest to newest, the order that the fitting relies on.
 */
import { asRecord, readInteger, readText } from '@/lib/read-record'
import { fitMessagesToTokenBudget } from './session-reference-budget'
import {
  invokeSource,
  MOBILE_REFERENCE_CONTENT_CHAR_LIMIT,
  readRemoteHistory,
  remoteRowsWereTrimmed,
  timestampToMs,
  toReferenceMessage,
} from './session-reference-history'
import {
  type MobileSessionReference,
  MobileSessionReferenceError,
  type SessionReferenceContext,
  type SessionReferenceMessage,
  type SourceInvoke,
} from './session-reference-types'

export const MAX_MOBILE_REFERENCE_TITLE_LENGTH = 128

interface MessageWindow {
  messages: SessionReferenceMessage[]
  anchorIndex: number
  hasMore: boolean
  /**
   * Set by readRecent alone; a window around an anchor leaves it out.
   */
  terminal?: SessionReferenceContext['terminal'] | null
}

const notFound = (text: string) => new MobileSessionReferenceError('SESSION_REFERENCE_NOT_FOUND', text)
/**
 * Rows that toReferenceMessage turns down disappear here, so fewer messages than rows may come
 * out.
 */
const readable = (items: Parameters<typeof toReferenceMessage>[0][]) =>
  items.map(toReferenceMessage).filter((message) => message !== null)

async function readRecent(
  invoke: SourceInvoke,
  reference: MobileSessionReference,
  limit: number,
  fromMs: number | null,
): Promise<MessageWindow> {
  const { items, sourceTruncated, terminal } = await readRemoteHistory(invoke, reference, {
    limit,
    order: 'desc',
    fromMs,
  })
  // The history was asked for newest first. Turning it gives reading order, and slice(-limit)
  // below then keeps the newest.
  const messages = readable(items).reverse()
  return {
    messages: messages.slice(-limit),
    anchorIndex: -1,
    hasMore: sourceTruncated || messages.length > limit,
    terminal,
  }
}

async function readAround(
  invoke: SourceInvoke,
  reference: MobileSessionReference & { messageClientId: string },
  limit: number,
  fromMs: number | null,
): Promise<MessageWindow> {
  const { sessionId, messageClientId } = reference
  // Radius 0 asks for the linked row without neighbours; those come from the two history reads
  // below.
  const options = { radius: 0, contentCharLimit: MOBILE_REFERENCE_CONTENT_CHAR_LIMIT }
  const found = await invokeSource(invoke, reference, 'local-db:messages:around-client-id', [
    sessionId,
    messageClientId,
    options,
  ])
  // An answer that is no list is treated as empty and rows of other sessions are dropped, so both
  // cases end in the same error as a missing message.
  const rows = (Array.isArray(found) ? found.map(asRecord) : []).filter((row) => row?.sessionId === sessionId)
  const row = rows.find((candidate) => candidate?.clientId === messageClientId)
  const anchor = row && toReferenceMessage(row)
  const id = readText(row?.id)
  const createdAt = timestampToMs(row?.createdAt)
  // Id and time are needed for the cursor, so a row lacking either counts as not found, as does
  // one that has nothing to read.
  if (!row || !anchor || id === null || createdAt === undefined)
    throw notFound(`Message anchor ${messageClientId} was not found`)
  const rowid = readInteger(row.rowid, 1)
  const cursor = { createdAt, id, ...(rowid !== null && { rowid }) }

  // The anchor takes one place and an odd remainder goes to the newer side: a limit of 10 gives 4
  // before and 5 after. With a limit of 1 both are 0, and the reads only tell whether there is
  // more.
  const before = Math.floor((limit - 1) / 2)
  const after = limit - before - 1
  // Both reads start at the same cursor and walk away from it in opposite directions, so neither
  // needs the result of the other.
  const [older, newer] = await Promise.all([
    readRemoteHistory(invoke, reference, { limit: before, order: 'desc', fromMs, cursor }),
    readRemoteHistory(invoke, reference, { limit: after, order: 'asc', fromMs, cursor }),
  ])
  const olderMessages = readable(older.items)
  const newerMessages = readable(newer.items)
  // Older rows arrive nearest first, so the cut must come before the turn; the other way round it
  // would keep the farthest. The length of this list is then the place of the anchor.
  const kept = olderMessages.slice(0, before).reverse()
  return {
    messages: [...kept, anchor, ...newerMessages.slice(0, after)],
    anchorIndex: kept.length,
    hasMore:
      older.sourceTruncated ||
      newer.sourceTruncated ||
      olderMessages.length > before ||
      newerMessages.length > after ||
      remoteRowsWereTrimmed([row]),
  }
}

/** What a link points to, read from the computer that has it and cut to the given budgets. */
export async function resolveRemoteReference(
  invoke: SourceInvoke,
  reference: MobileSessionReference,
  messageBudget: number,
  tokenBudget: number,
  { excludeAnchor = false } = {},
): Promise<{ context: SessionReferenceContext; usedTokens: number; anchorAt: number }> {
  const { sessionId, messageClientId, deviceId } = reference
  // Tested before the first call, since invokeSource would otherwise pass on an empty device id.
  if (!deviceId) throw notFound(`Session ${sessionId} has no known source device`)
  const session = asRecord(await invokeSource(invoke, reference, 'local-db:sessions:get', [sessionId]))
  if (!session) throw notFound(`Session ${sessionId} does not exist on the source device`)
  const clearedAt = timestampToMs(session.clearedAt)
  // The history begins one millisecond after the clear: a session cleared at 1000 is read from
  // 1001.
  const fromMs = clearedAt === undefined ? null : clearedAt + 1

  const window = messageClientId
    ? await readAround(invoke, { ...reference, messageClientId }, messageBudget, fromMs)
    : await readRecent(invoke, reference, messageBudget, fromMs)
  if (window.messages.length === 0) throw notFound(`Session ${sessionId} has no visible messages to reference`)
  const fit = (leavesAnchorOut: boolean) =>
    fitMessagesToTokenBudget(window.messages, tokenBudget, window.anchorIndex, { excludeAnchor: leavesAnchorOut })
  const without = excludeAnchor && window.anchorIndex >= 0 ? fit(true) : null
  // When leaving the anchor out gives no message at all, for example because it stands alone in
  // the window, it is kept after all and anchorAt tells where.
  const fitted = without && without.messages.length > 0 ? without : fit(false)
  // Trimming before the cut means that leading spaces use up none of the 128 units; a blank title
  // is then left out of the context.
  const title = readText(session.title)?.trim().slice(0, MAX_MOBILE_REFERENCE_TITLE_LENGTH)
  return {
    context: {
      sessionId,
      ...(title && { title }),
      source: 'device-link',
      deviceId,
      ...(messageClientId && { messageClientId }),
      messages: fitted.messages,
      range: messageClientId ? 'around-anchor' : 'recent',
      messageCount: fitted.messages.length,
      truncated: window.hasMore || fitted.truncated,
      ...(window.terminal && { terminal: window.terminal }),
    },
    usedTokens: fitted.usedTokens,
    anchorAt: fitted.anchorAt,
  }
}
