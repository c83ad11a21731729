/*
 * Searches a history for one message, reading details and older pages as the search needs them.
 * Each pass goes through the items held now, opens work whose time span includes the wanted
 * moment, and then asks for an older page, until the message turns up or nothing is left. The
 * snapshot is asked for anew in each pass, because reading changes it. Details read to their end
 * on the way are handed to the view.
 */
import { historyViewLeaves, historyWorkSummaries, workReference } from 'tamber-shared/history/history-items'
import type { HistoryDetailPage, HistoryRow, HistoryWorkReference, HistoryWorkSummary } from 'tamber-shared/records'
import type { HistoryViewSnapshot, HistoryWorkDetail } from '../history-view-types'
import { appendDetailRows } from './history-details'
import { readHistoryWorkDetails } from './history-page-reads'

/** The view that is looked through. */
export interface SearchedHistory {
  getSnapshot(): HistoryViewSnapshot
  /** False once the view was put away or begun anew: then there is nothing to find. */
  isCurrent(): boolean
  canRead(): boolean
  readOlder(): Promise<void>
  readDetails(work: HistoryWorkReference, cursor?: string): Promise<HistoryDetailPage>
  keepDetail(key: string, detail: HistoryWorkDetail): void
}

/** Finds a row by what it is and when it was, also inside closed work and on older pages. */
export async function locateHistoryRow(
  history: SearchedHistory,
  clientId: string,
  createdAt: string,
): Promise<HistoryRow | null> {
  const time = Date.parse(createdAt)
  const tried = new Set<string>()
  while (history.isCurrent()) {
    for (const leaf of historyViewLeaves(history.getSnapshot().items)) {
      const row = leaf.type === 'messages' && leaf.messages.find((message) => message.clientId === clientId)
      if (row) return row
      const summary = leaf.type === 'work' ? leaf.summary : leaf.deferred
      // The comparison is negated as a whole so that an unreadable date, which gives NaN, opens no
      // work at all. `tried` spares work a second read when a later pass meets it again.
      if (!summary || tried.has(summary.key) || !(summary.startedAtMs <= time && time <= summary.endedAtMs)) continue
      tried.add(summary.key)
      const rows = await rowsOfWork(history, summary)
      if (!rows) return null
      const found = rows.find((message) => message.clientId === clientId)
      if (found) return found
    }
    const { hasMore, nextCursor } = history.getSnapshot()
    if (!history.canRead() || !hasMore) return null
    await history.readOlder()
    const now = history.getSnapshot()
    if (now.error) throw now.error
    // More is promised but the cursor stands still: nothing was gained, and further passes could
    // go round for ever.
    if (now.hasMore && now.nextCursor === nextCursor) return null
  }
  return null
}

/** Null when the work is no longer what it was. */
async function rowsOfWork(history: SearchedHistory, summary: HistoryWorkSummary): Promise<HistoryRow[] | null> {
  const { key, revision, firstMessageId, lastMessageId } = summary
  const held = history.getSnapshot().details.get(key)
  if (held?.complete && held.revision === revision && held.messages.length > 0) return held.messages
  // An empty list, not null, so the search goes on in what is already held.
  if (!history.canRead()) return []
  const isCurrent = () =>
    history.isCurrent() &&
    historyWorkSummaries(history.getSnapshot().items).some(
      (other) =>
        other.key === key &&
        other.revision === revision &&
        other.firstMessageId === firstMessageId &&
        other.lastMessageId === lastMessageId,
    )
  let messages: HistoryRow[] = []
  try {
    await readHistoryWorkDetails({
      readPage: (cursor) => history.readDetails(workReference(summary), cursor ?? undefined),
      isCurrent,
      onPage: (page) => {
        messages = appendDetailRows(messages, page)
      },
    })
  } catch (error) {
    // An error about work that has changed meanwhile doesn't count; it ends as null below.
    if (isCurrent()) throw error
  }
  // The walk may have been overtaken by a change, and its messages must not be kept as complete.
  if (!isCurrent()) return null
  history.keepDetail(key, { messages, revision, lastMessageId, loading: false, complete: true, error: null })
  return messages
}
