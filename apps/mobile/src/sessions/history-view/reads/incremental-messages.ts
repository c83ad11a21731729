/*
 * Gathers the messages newer than one already held, and gives them out only when no gap can be
 * hidden among them. It first walks forward from the held row; where that proves nothing, it walks
 * back from the newest page until it meets the held row by name. Both walks share a collector that
 * drops older rows and duplicates. A separate check tells from one page and the total counts
 * whether such a page may lack rows.
 */
import type { MessageRow } from 'tamber-shared/records'
import {
  compareMessageOrder,
  latestMessageCursor,
  type MessagePage,
  oldestMessageCursor,
} from '@/device-link/remote-sync/message-window-paging'

const nameOf = (row: MessageRow) => row.id || row.clientId
/**
 * A page without a limit counts as full, since any length reaches 0; so it can't prove that the
 * end was reached.
 */
const isFull = ({ messages, limit = 0 }: MessagePage) => messages.length >= limit

/** Whether a page of rows after the newest held one may lack some. */
export function incrementalMessagePageNeedsFallback(read: {
  page: MessagePage
  totalCount?: number | null
  previousTotalCount?: number | null
  afterMessage?: MessageRow | null
}): boolean {
  const { page, totalCount, previousTotalCount, afterMessage } = read
  const isStale = (row: MessageRow) => !!afterMessage && compareMessageOrder(row, afterMessage) <= 0
  if (page.reducedByPayloadTooLarge || page.messages.some(isStale) || isFull(page)) return true
  // Without both counts nothing more can be checked and the page is accepted. With them the growth
  // must match: from 40 to 43, a page of 3 rows passes and a page of 2 does not.
  if (!Number.isFinite(totalCount) || !Number.isFinite(previousTotalCount)) return false
  const added = (totalCount as number) - (previousTotalCount as number)
  return added < 0 || added !== page.messages.length
}

export interface IncrementalRead {
  initialPage: MessagePage
  afterMessage: MessageRow
  fetchAfter: (cursor: string) => Promise<MessagePage>
  fetchBefore: (cursor: string) => Promise<MessagePage>
  fetchLatest: () => Promise<MessagePage>
  maxPages?: number
}

/** Every row after the given one, or null when nothing proves that none is missing. */
export async function collectCompleteIncrementalMessages(read: IncrementalRead): Promise<MessageRow[] | null> {
  // 'unproven' leads to the backward walk; null, for a page limit that ran out or a missing
  // cursor, is final.
  const forward = (read.maxPages ?? 256) < 1 ? null : await collectForward(read)
  return forward === 'unproven' ? collectBackward(read) : forward
}

function collector(anchor: MessageRow) {
  const rows = new Map<string, MessageRow>()
  const isNewer = (row: MessageRow) => compareMessageOrder(row, anchor) > 0
  return {
    /** True when all of the page is newer than the anchor. */
    add({ messages }: MessagePage): boolean {
      for (const row of messages) {
        const name = nameOf(row)
        if (name && isNewer(row)) rows.set(name, row)
      }
      return messages.every(isNewer)
    },
    sorted: () => [...rows.values()].sort(compareMessageOrder),
  }
}

/** The computer had no more rows to give. */
const endsHistory = (page: MessagePage) =>
  !isFull(page) &&
  !page.reducedByPayloadTooLarge &&
  !page.messages.some((row) => row.agentMeta?.remoteRowsTrimmed === true)

async function collectForward(read: IncrementalRead): Promise<MessageRow[] | 'unproven' | null> {
  const { afterMessage, fetchAfter, initialPage, maxPages = 256 } = read
  const collected = collector(afterMessage)
  if (!collected.add(initialPage)) return 'unproven'
  let page = initialPage
  let cursor = latestMessageCursor(page.messages)
  for (let count = 0; cursor; ) {
    if (endsHistory(page)) return collected.sorted()
    page = await fetchAfter(cursor)
    // An empty answer directly after the first page is not taken for the end; after at least one
    // further page it is.
    if (page.messages.length === 0) return count > 0 ? collected.sorted() : 'unproven'
    const next = latestMessageCursor(page.messages)
    if (!next || next === cursor) return 'unproven'
    count++
    if (!collected.add(page)) return 'unproven'
    if (count >= maxPages) return null
    cursor = next
  }
  return null
}

async function collectBackward(read: IncrementalRead): Promise<MessageRow[] | null> {
  const { afterMessage, fetchBefore, fetchLatest, maxPages = 256 } = read
  const collected = collector(afterMessage)
  let page = await fetchLatest()
  for (let count = 0; ; ) {
    const isClean = collected.add(page)
    // Checked before `isClean`, because a page that reaches the anchor isn't clean either: the
    // anchor is not newer than itself. Passing its place without meeting it leaves nothing that
    // ties the rows to what is held, so the result is null.
    if (page.messages.some((row) => nameOf(row) === nameOf(afterMessage))) return collected.sorted()
    const cursor = oldestMessageCursor(page.messages)
    if (!isClean || endsHistory(page) || !cursor) return null
    page = await fetchBefore(cursor)
    count++
    if (page.messages.length === 0 || count >= maxPages) return null
  }
}

/** A row that is still being written stands where its turn began, whatever the phone's clock says. */
export const clampLiveRowCreatedAt = (createdAt: string, anchorTime?: string | null): string => anchorTime || createdAt
