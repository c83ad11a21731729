/*
 * Reads stored messages for the phone in three ways: the latest rows, the rows around one message,
 * and pages that follow a cursor. Limits are checked against the bounds below before the store is
 * read. To keep answers small, shortened cuts long texts to a given number of characters, while
 * withoutKnownBodies leaves out texts the phone already holds. The folded history uses the latter
 * as well.
 */
import { isReusableMessage, MESSAGE_BODY_FORMAT, mapMessageBodies } from 'tamber-shared/answers/message-bodies'
import { HOST } from 'tamber-shared/channels'
import { isRecord } from 'tamber-shared/is-record'
import type { StoredMessage } from '../data/store.ts'
import { unknownId } from '../refusal.ts'
import { fields, knownSession, oneOf, text, texts, wholeNumber } from './arguments.ts'
import { type ChannelGroup, serve } from './channel.ts'

const PAGE_ROWS = 20
const MAX_ROWS = 500
const MAX_RADIUS = 200

export const messageChannels: ChannelGroup = (desktop) => {
  const { store } = desktop
  // Finds the first row that isIt accepts and returns it with up to radius neighbours on each
  // side. If no row matches, the answer is an empty list, not a refusal.
  const around = (sessionId: unknown, options: unknown, isIt: (row: StoredMessage) => boolean) => {
    const { radius, contentCharLimit } = fields(options ?? {}, 'options')
    const reach = wholeNumber(radius ?? PAGE_ROWS, 'radius', 0, MAX_RADIUS)
    const rows = store.messages(knownSession(desktop, sessionId).id)
    const at = rows.findIndex(isIt)
    if (at < 0) return []
    // With the match at index 1 and a radius of 2 this takes indexes 0 to 3. Without the clamp the
    // start would be -1, which slice counts from the end.
    return rows.slice(Math.max(0, at - reach), at + reach + 1).map((row) => shortened(row, contentCharLimit))
  }
  return [
    serve('local-db:messages:list', ([id, options]) => {
      const { limit, before, messageBodies } = fields(options ?? {}, 'options')
      const most = wholeNumber(limit ?? PAGE_ROWS, 'limit', 1, MAX_ROWS)
      const { id: sessionId } = knownSession(desktop, id)
      const from = before === undefined || before === null ? undefined : text(before, 'before')
      return withoutKnownBodies(store.latestMessages(sessionId, most, from), messageBodies)
    }),
    serve('local-db:messages:around', ([id, messageId, options]) => around(id, options, (row) => row.id === messageId)),
    serve('local-db:messages:around-client-id', ([id, clientId, options]) =>
      around(id, options, (row) => row.clientId === clientId),
    ),

    serve(HOST.sessionReferenceCapability, () => ({ supported: true, version: 1 })),
    /** A page of the conversation for somebody who quotes it elsewhere: continues strictly after its cursor. */
    serve(HOST.sessionHistory, ([request]) => {
      const { sessionId, roles, limit, cursor, order, contentCharLimit } = fields(request)
      const direction = oneOf(order ?? 'desc', 'order', ['asc', 'desc'])
      const wanted = texts(roles ?? ['user', 'assistant'], 'roles')
      const most = wholeNumber(limit ?? PAGE_ROWS, 'limit', 1, MAX_ROWS)
      // Filtered before paging, so limit counts only rows of the wanted roles. A cursor that
      // points at a row of another role is not found.
      const rows = store.messages(knownSession(desktop, sessionId).id).filter((row) => wanted.includes(row.role))
      // Stays -1 without a cursor, which the slices below take as the beginning; a cursor whose
      // row is gone is refused instead of starting over.
      const place = isRecord(cursor) ? rows.findIndex((row) => row.id === cursor.id) : -1
      if (isRecord(cursor) && place < 0) throw unknownId('place in the history')
      // For rows a, b, c, d and a cursor at c, 'asc' gives d and 'desc' gives b, a. Without a
      // cursor both directions cover all the rows.
      const rest =
        direction === 'asc' ? rows.slice(place + 1) : rows.slice(0, place < 0 ? rows.length : place).reverse()
      const page = rest.slice(0, most)
      const last = page.at(-1)
      const hasMore = rest.length > page.length
      return {
        items: page.map((row) => shortened(row, contentCharLimit)),
        hasMore,
        nextCursor: hasMore && last ? { createdAt: Date.parse(last.createdAt), id: last.id, rowid: last.rowid } : null,
      }
    }),
  ]
}

/**
 * With a limit of 5, 'watering' becomes 'water' and is marked as truncated. Content that is not a
 * string, or that just fits, is returned as it is. The cut is made in a copy, so the row passed in
 * keeps its full text.
 */
function shortened(row: StoredMessage, limit: unknown): StoredMessage {
  if (typeof limit !== 'number' || typeof row.content !== 'string' || row.content.length <= limit) return row
  return { ...row, content: row.content.slice(0, limit), agentMeta: { ...row.agentMeta, remoteContentTruncated: true } }
}

/** Leaves out the texts that the phone says it holds in the same version. */
export function withoutKnownBodies(listing: unknown, offer: unknown): unknown {
  // Without a usable offer the listing keeps its plain shape, so callers have to expect both
  // shapes.
  if (!isRecord(offer) || offer.version !== 1 || !Array.isArray(offer.known)) return listing
  // Entries that are not arrays are skipped. If an id is offered twice, the later version counts.
  const known = new Map(offer.known.filter(Array.isArray) as [string, string][])
  const value = mapMessageBodies(listing, (message) => {
    if (!isReusableMessage(message) || !known.has(message.id)) return message
    // Knowing the id is not enough: a body that changed since has another version and is sent
    // again.
    if (known.get(message.id) !== message.remoteBodyVersion) return message
    const { content: _, ...rest } = message
    return rest
  })
  // Wrapped even when no text was left out, so the shape depends on the offer alone and not on
  // what matched.
  return { format: MESSAGE_BODY_FORMAT, value }
}
