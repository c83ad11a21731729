import { sessionTopic } from 'tamber-shared/event-topics'
import {
  HISTORY_DETAIL_PAGE_BYTES,
  HISTORY_VIEW_PAGE_BYTES,
  HISTORY_VIEW_PAGE_ITEMS,
  HISTORY_WORK_PATCH_CHANNEL,
  isRowNamed,
} from 'tamber-shared/history/history-items'
import { projectHistoryView } from 'tamber-shared/history/history-projection'
import { scopeHistoryRows } from 'tamber-shared/history/history-subagent-scopes'
import { projectHistoryWorkLines } from 'tamber-shared/history/history-work-lines'
import type {
  HistoryDetailPage,
  HistoryRow,
  HistoryViewItem,
  HistoryViewPage,
  HistoryWorkItem,
  HistoryWorkReference,
  HistoryWorkSummary,
} from 'tamber-shared/records'
import { byteLength } from 'tamber-shared/reliable-frames'
import type { HostStore } from '../data/store.ts'
import type { PushToPhones } from '../desktop.ts'
import { unknownId } from '../refusal.ts'

/** Enough to hold the turn at work. */
const RECENT_ROWS = 200

/** Names a piece of work; what else phones send of it is not needed here. */
type WorkPlace = Pick<HistoryWorkReference, 'firstMessageId' | 'lastMessageId' | 'parentToolUseId'>

/** Pages of folded history, and what becomes of the work at their end while the agent is at it. */
export class HistoryViews {
  private readonly store: HostStore
  private readonly push: PushToPhones
  private readonly isWatched: (topic: string) => boolean
  private readonly isRunning: (sessionId: string) => boolean
  /** Called with each reading of a task. */
  onRead: ((sessionId: string) => void) | null = null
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
  page(sessionId: string, cursor?: string): HistoryViewPage {
    this.onRead?.(sessionId)
    const rows = this.rows(sessionId)
    const items = projectHistoryView(rows, this.isRunning(sessionId), true)
    const end = cursor === undefined ? items.length : items.findIndex((item) => firstRowOf(item) === cursor)
    if (end < 0) throw unknownId('place in the history')
    const shown: HistoryViewItem[] = []
    let bytes = 0
    for (let at = end - 1; at >= 0 && shown.length < HISTORY_VIEW_PAGE_ITEMS; at--) {
      const item = withLines(items[at] as HistoryViewItem, rows)
      bytes += byteLength(JSON.stringify(item))
      if (bytes > HISTORY_VIEW_PAGE_BYTES && shown.length > 0) break
      shown.unshift(item)
    }
    const [first] = shown
    const hasMore = shown.length < end
    return { items: shown, hasMore, nextCursor: hasMore && first ? firstRowOf(first) : null }
  }

  /** The rows of one work, oldest first. */
  details(sessionId: string, work: WorkPlace, cursor?: string): HistoryDetailPage {
    const { own, bySpawn } = scopeHistoryRows(this.rows(sessionId))
    const rows = work.parentToolUseId ? (bySpawn.get(work.parentToolUseId) ?? []).map(({ original }) => original) : own
    const placeOf = (id: string) => rows.findIndex((row) => isRowNamed(row, id))
    const first = placeOf(work.firstMessageId)
    const last = placeOf(work.lastMessageId)
    if (first < 0 || last < first) throw unknownId('work')
    const start = cursor === undefined ? first : placeOf(cursor)
    if (start < first) throw unknownId('place in the work')
    const wanted = rows.slice(start, last + 1)
    const messages = wanted.slice(0, countFitting(wanted, HISTORY_DETAIL_PAGE_BYTES))
    const next = wanted[messages.length]
    return { messages, hasMore: next !== undefined, nextCursor: next?.id ?? null }
  }

  showLive(sessionId: string, row: HistoryRow): void {
    this.change(sessionId, () => this.live.set(sessionId, row))
  }
  hideLive(sessionId: string): void {
    this.live.delete(sessionId)
  }

  /** Followers get the changed work itself, so that they needn't read a page for every few words. */
  private change(sessionId: string, apply: () => void): void {
    if (!this.isWatched(sessionTopic(sessionId))) {
      apply()
      return
    }
    const before = this.workAtEnd(sessionId)
    apply()
    const item = this.workAtEnd(sessionId)
    if (item && item.key === before?.key)
      this.push(HISTORY_WORK_PATCH_CHANNEL, { sessionId, item, baseRevision: before.summary.revision })
    else this.push('tamber:history-view-changed', { sessionId })
  }

  private workAtEnd(sessionId: string): HistoryWorkItem | null {
    const recent: HistoryRow[] = this.store.latestMessages(sessionId, RECENT_ROWS).reverse()
    const said = recent.findLastIndex(({ role }) => role === 'user')
    const turn = this.withLive(sessionId, recent.slice(Math.max(0, said)))
    const last = projectHistoryView(turn, true, true).at(-1)
    return last?.type === 'work' && !last.children ? { ...last, summary: summaryWithLines(last.summary, turn) } : null
  }

  private rows(sessionId: string): HistoryRow[] {
    return this.withLive(sessionId, this.store.messages(sessionId))
  }
  private withLive(sessionId: string, rows: HistoryRow[]): HistoryRow[] {
    const live = this.live.get(sessionId)
    return live ? [...rows, live] : rows
  }
}

/** By it an item keeps its place between two reads. */
const firstRowOf = (item: HistoryViewItem): string =>
  item.type === 'work' ? item.summary.firstMessageId : (item.messages[0]?.id ?? '')

/** Closed work tells in a few lines what it was about. */
function withLines(item: HistoryViewItem, rows: readonly HistoryRow[]): HistoryViewItem {
  if (item.type === 'messages') return item
  const children = item.children?.map((child) => withLines(child, rows))
  return { ...item, summary: summaryWithLines(item.summary, rows), ...(children && { children }) }
}

function summaryWithLines(summary: HistoryWorkSummary, rows: readonly HistoryRow[]): HistoryWorkSummary {
  const first = rows.findIndex(({ id }) => id === summary.firstMessageId)
  const last = rows.findIndex(({ id }) => id === summary.lastMessageId)
  return { ...summary, lines: projectHistoryWorkLines(rows.slice(first, last + 1), summary.isStreaming) }
}

/** How many rows fit, at least one. */
function countFitting(rows: readonly HistoryRow[], maxBytes: number): number {
  let bytes = 0
  const tooMany = rows.findIndex((row, at) => {
    bytes += byteLength(JSON.stringify(row))
    return bytes > maxBytes && at > 0
  })
  return tooMany < 0 ? rows.length : tooMany
}
