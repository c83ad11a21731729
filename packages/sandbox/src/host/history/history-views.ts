/*
 * Serves a session's history as pages of folded items, and the rows behind a folded item on
 * demand. Stored rows, with the row being written put at their end, are projected anew for each
 * read; no folded result is kept, so cursors are row ids and not positions. When a followed
 * session shows a live row, the work at its end is worked out before and after the change, and the
 * phones get either that work or word to read the view again. Live rows sit in memory, one for
 * each session, until they are hidden.
 */
import { sessionTopic } from 'tamber-shared/event-topics'
import type { MessageRow } from 'tamber-shared/records'
import type { HostStore } from '../data/store.ts'
import type { PushToPhones } from '../desktop.ts'
import { unknownId } from '../refusal.ts'
import type { HistoryItem, HistoryRow, WorkItem } from './history-items.ts'
import { firstRowOf, projectHistoryView, splitSubagents } from './project-view.ts'

const PAGE_ITEMS = 20
const PAGE_BYTES = 1_048_576
const DETAIL_PAGE_BYTES = 262_144
/** Enough to hold the turn at work. */
const RECENT_ROWS = 200

export interface WorkReference {
  /**
   * Both ends belong to the work. They are looked up among the rows of the subagent if
   * parentToolUseId is given, else among the session's own.
   */
  firstMessageId: string
  lastMessageId: string
  parentToolUseId?: string
}
interface Page<Entry> {
  entries: Entry[]
  hasMore: boolean
  nextCursor: string | null
}

/** Pages of folded history, and what becomes of the work at their end while the agent is at it. */
export class HistoryViews {
  private readonly store: HostStore
  private readonly push: PushToPhones
  private readonly isWatched: (topic: string) => boolean
  private readonly isRunning: (sessionId: string) => boolean
  /** Rows that the agent is still writing. */
  private readonly live = new Map<string, HistoryRow>()

  constructor(
    store: HostStore,
    push: PushToPhones,
    isWatched: (topic: string) => boolean,
    isRunning: (sessionId: string) => boolean,
  ) {
    this.store = store
    this.push = push
    this.isWatched = isWatched
    this.isRunning = isRunning
  }

  /** The newest items, or those just before the item that a cursor names. */
  page(sessionId: string, cursor?: string) {
    const items = projectHistoryView(this.rows(sessionId), this.isRunning(sessionId))
    // The cursor is the first row of the oldest item shown so far, and that item is left out this
    // time. With 45 items the pages hold 25 to 44, 5 to 24 and 0 to 4. If refolding has put that
    // row inside another item, the cursor is refused.
    const end = cursor === undefined ? items.length : items.findIndex((item) => firstRowOf(item) === cursor)
    if (end < 0) throw unknownId('place in the history')
    let start = end
    let bytes = 0
    while (start > 0 && end - start < PAGE_ITEMS) {
      bytes += Buffer.byteLength(JSON.stringify(items[start - 1]))
      // The first item goes in whatever its size, or a huge one would give an empty page and no
      // way past it. Two items of 700,000 bytes make two pages.
      if (bytes > PAGE_BYTES && start < end) break
      start--
    }
    const shown = items.slice(start, end)
    const [first] = shown
    return { items: shown, hasMore: start > 0, nextCursor: start > 0 && first ? firstRowOf(first) : null }
  }

  /** The rows of one work, oldest first. */
  details(sessionId: string, work: WorkReference, cursor?: string) {
    const { own, bySpawn } = splitSubagents(this.rows(sessionId))
    const rows = work.parentToolUseId ? (bySpawn.get(work.parentToolUseId) ?? []) : own
    // A summary may have been made while its row was still live. Once the row is stored under
    // another id, its clientId still leads from the live id to it.
    const placeOf = (id: string) => rows.findIndex((row) => row.id === id || `history-live:${row.clientId}` === id)
    const first = placeOf(work.firstMessageId)
    const last = placeOf(work.lastMessageId)
    // A missing last row gives -1, which is below any valid first, so this covers it too.
    if (first < 0 || last < first) throw unknownId('work')
    const start = cursor === undefined ? first : placeOf(cursor)
    // Refuses an unknown cursor, which gives -1, as well as one that lies before this work.
    if (start < first) throw unknownId('place in the work')
    const { entries, hasMore, nextCursor } = fill(rows.slice(start, last + 1), DETAIL_PAGE_BYTES)
    return { messages: entries as MessageRow[], hasMore, nextCursor }
  }

  showLive(sessionId: string, row: HistoryRow): void {
    // A session has one live row: a newer state of it, or the next row, takes its place.
    this.change(sessionId, () => this.live.set(sessionId, row))
  }
  hideLive(sessionId: string): void {
    // Pushes nothing, so followers hear of it by other means.
    this.live.delete(sessionId)
  }

  /** Followers get the changed work itself, so that they needn't read a page for every few words. */
  private change(sessionId: string, apply: () => void): void {
    if (!this.isWatched(sessionTopic(sessionId))) {
      apply()
      return
    }
    // Has to be read before the change is applied, since its revision tells followers which state
    // the patch builds on.
    const before = this.workAtEnd(sessionId)
    apply()
    const item = this.workAtEnd(sessionId)
    // The key comes from the first step, so it stays while rows are added behind it. When words
    // follow the work, or new work begins, the keys differ and the page must be read again.
    if (item && item.key === before?.key)
      this.push('tamber:history-work-patch', { sessionId, item, baseRevision: before.summary.revision })
    else this.push('tamber:history-view-changed', { sessionId })
  }

  private workAtEnd(sessionId: string): WorkItem | null {
    const recent: HistoryRow[] = this.store.latestMessages(sessionId, RECENT_ROWS).reverse()
    // The last user row is enough to start from, even one sent in the middle of a turn, because a
    // run of work ends there anyway. Without one among the recent rows, -1 becomes 0 and all of
    // them are used.
    const turn = recent.slice(
      Math.max(
        0,
        recent.findLastIndex(({ role }) => role === 'user'),
      ),
    )
    const items: HistoryItem[] = projectHistoryView(this.withLive(sessionId, turn), true)
    const last = items.at(-1)
    // A turn folded with its remarks has children, and a patch carries just a plain run of work.
    return last?.type === 'work' && !last.children ? last : null
  }

  private rows(sessionId: string): HistoryRow[] {
    return this.withLive(sessionId, this.store.messages(sessionId))
  }
  private withLive(sessionId: string, rows: HistoryRow[]): HistoryRow[] {
    const live = this.live.get(sessionId)
    return live ? [...rows, live] : rows
  }
}

/** As many rows as fit, at least one. */
function fill(rows: HistoryRow[], maxBytes: number): Page<HistoryRow> {
  let bytes = 0
  let count = 0
  for (const row of rows) {
    bytes += Buffer.byteLength(JSON.stringify(row))
    // A row above the limit still goes out alone, so that reading moves on.
    if (bytes > maxBytes && count > 0) break
    count++
  }
  const next = rows[count]
  // Here the cursor is the first row not yet given, and the next read starts with it; in page() it
  // is the oldest one given.
  return { entries: rows.slice(0, count), hasMore: next !== undefined, nextCursor: next?.id ?? null }
}
