import { MESSAGE_PAGE_SIZES } from 'tamber-shared/channels'
import type { MessageRow } from 'tamber-shared/records'
import { errorCode, errorMessage } from '@/lib/coded-error'
import { asRecord, readFitting } from '@/lib/read-record'
import { readMessageRow } from './read-message-row'

export const MESSAGE_PAGE_SIZE = 80
export const MESSAGE_FETCH_PAGE_SIZE = 20
export const MESSAGE_PAGE_RETRY_LIMITS: readonly number[] = MESSAGE_PAGE_SIZES
export const LATEST_WINDOW_BRIDGE_MAX_PAGES = 20

export interface MessagePage<Row extends MessageRow = MessageRow> {
  messages: Row[]
  /** A page with so many rows may not be the last one. */
  limit?: number
  reducedByPayloadTooLarge: boolean
  /** Set by bridging; alone answers whether older rows remain. */
  moreBeyondWindow?: boolean
}

/** Times have one format, so text order is time order; rows of one moment follow the host's row numbers. */
export function compareMessageOrder(a: MessageRow, b: MessageRow): number {
  if (a.createdAt !== b.createdAt) return a.createdAt < b.createdAt ? -1 : 1
  return Number.isFinite(a.rowid) && Number.isFinite(b.rowid) ? (a.rowid as number) - (b.rowid as number) : 0
}

/** Rows that the phone made itself are no place from which the host could read on. */
export function isHostMessageRow(row: MessageRow): boolean {
  if (!row.id || row.id.startsWith('mobile-system-') || row.id.startsWith('mobile-stream-')) return false
  return !row.clientId?.startsWith('mobile-stream-')
}

export function latestMessageCursor(rows: readonly MessageRow[]): string | null {
  return outermost(rows, 1)
}

export function oldestMessageCursor(rows: readonly MessageRow[]): string | null {
  return outermost(rows, -1)
}

function outermost(rows: readonly MessageRow[], direction: 1 | -1): string | null {
  let found: MessageRow | null = null
  for (const row of rows) {
    if (isHostMessageRow(row) && (!found || compareMessageOrder(row, found) * direction > 0)) found = row
  }
  return found?.id ?? null
}

export function isPayloadTooLargeError(error: unknown): boolean {
  if (errorCode(error) === 'PAYLOAD_TOO_LARGE') return true
  return /PAYLOAD_TOO_LARGE|frame exceeds \d+ bytes/i.test(errorMessage(error))
}

/** The page sizes worth asking for, the largest first. */
export interface PageSizes {
  limits: readonly number[]
}
/** One for each conversation that is read back: a size that did not fit is not tried again with its next page. */
export const createPageSizes = (): PageSizes => ({ limits: MESSAGE_PAGE_RETRY_LIMITS })

/** Asks for fewer rows while the answer does not fit the link. */
export async function listMessagesWithPayloadRetry<Row extends MessageRow = MessageRow>(
  read: (limit: number) => Promise<Row[]>,
  sizes: PageSizes = createPageSizes(),
): Promise<MessagePage<Row>> {
  const { limits } = sizes
  let failure: unknown = new Error('message page payload too large')
  for (const [attempt, limit] of limits.entries()) {
    try {
      const page = readMessagePage(await read(limit), limit)
      sizes.limits = limits.slice(attempt)
      return { ...page, reducedByPayloadTooLarge: attempt > 0 }
    } catch (error) {
      if (!isPayloadTooLargeError(error)) throw error
      failure = error
    }
  }
  throw failure instanceof Error ? failure : new Error(String(failure))
}

/** An answer without a list is a failed read: taken for "no messages" it would empty the conversation. */
export function readMessagePage<Row extends MessageRow>(
  answer: Row[] | { messages?: Row[] },
  limit: number,
): MessagePage<Row> {
  const rows = Array.isArray(answer) ? answer : asRecord(answer)?.messages
  if (!Array.isArray(rows)) throw new Error('The computer answered without a list of messages')
  const messages = readFitting(rows, (row) => readMessageRow(row) as Row | null)
  // Rows that can't be read filled the page all the same.
  return { messages, limit: limit - (rows.length - messages.length), reducedByPayloadTooLarge: false }
}

export function shouldKeepOlderMessagesAffordance(page: MessagePage): boolean {
  const { messages, limit = MESSAGE_PAGE_SIZE, reducedByPayloadTooLarge, moreBeyondWindow } = page
  if (messages.length === 0) return false
  if (moreBeyondWindow !== undefined) return moreBeyondWindow
  return (
    reducedByPayloadTooLarge ||
    messages.length >= limit ||
    messages.some((row) => row.agentMeta?.remoteRowsTrimmed === true)
  )
}

/** Reads back from a fresh latest page until it joins the window that the phone holds, so that no hole stays between. */
export async function bridgeLatestMessagePage<Row extends MessageRow>(
  page: MessagePage<Row>,
  options: {
    needsBridge: (rows: Row[], more: boolean) => boolean
    readBefore: (cursor: string) => Promise<MessagePage<Row>>
    isCurrent: () => boolean
    maxPages?: number
  },
): Promise<MessagePage<Row>> {
  const maxPages = options.maxPages ?? LATEST_WINDOW_BRIDGE_MAX_PAGES
  let rows = page.messages
  let more = shouldKeepOlderMessagesAffordance(page)
  let pages = 0
  while (pages < maxPages && more && options.isCurrent() && options.needsBridge(rows, more)) {
    const cursor = oldestMessageCursor(rows)
    if (!cursor) break
    const older = await options.readBefore(cursor)
    pages += 1
    const held = new Set(rows.map((row) => row.id))
    rows = [...older.messages.filter((row) => !held.has(row.id)), ...rows]
    more = shouldKeepOlderMessagesAffordance(older)
    if (older.messages.length === 0) break
  }
  return pages === 0 ? page : { ...page, messages: rows, moreBeyondWindow: more }
}
