import { historyViewLeaves } from 'tamber-shared/history/history-items'
import type { MessageRow } from 'tamber-shared/records'
import type { HistoryViewSnapshot } from './history-view-types'
import { historyCacheReceiptFollows, isHistoryCacheReceipt } from './reads/history-receipts'
import {
  historyViewEndMs,
  liveContentWithHistoryOrder,
  rowName,
  rowTime,
  savedBodyIsPrefixOf,
} from './rows/history-live-rows'

export interface HistoryHandoffResult {
  messages: readonly MessageRow[]
  pending: ReadonlySet<string>
  tail: ReadonlySet<string>
}

const EMPTY: ReadonlySet<string> = new Set()

/**
 * Passes rows from the phone's own copy to the history. A streamed answer stays until a read holds all of it, and what
 * came after the last read stays at the end: nothing that was on screen may vanish and come back.
 */
export class HistoryViewHandoff {
  private readonly isStreaming: (row: MessageRow) => boolean
  private ready = false
  private readonly pending = new Set<string>()
  private readonly tail = new Set<string>()

  constructor(isStreaming: (row: MessageRow) => boolean) {
    this.isStreaming = isStreaming
  }

  /** `isRunning`: the agent is at work, and its answer may not be in any history yet. */
  reconcile(snapshot: HistoryViewSnapshot, messages: readonly MessageRow[], isRunning = false): HistoryHandoffResult {
    if (this.ready && !snapshot.ready) {
      this.pending.clear()
      this.tail.clear()
    }
    this.ready = snapshot.ready
    const history = historyRows(snapshot)
    const live = new Map(messages.map((row) => [rowName(row), row]))
    const cameAfterRead = (row: MessageRow) =>
      historyCacheReceiptFollows(row.cacheReceipt, snapshot.readReceipt, snapshot.stale === true)
    const readWasEmpty = snapshot.ready && !snapshot.stale && !snapshot.hasMore && snapshot.items.length === 0
    let lastQuestionMs = 0
    for (const row of history.values()) if (row.role === 'user') lastQuestionMs = Math.max(lastQuestionMs, rowTime(row))
    /** The computer was asked after the row had come, and does not have it any more, or only on an older page. */
    const isGone = (row: MessageRow) => {
      if (!snapshot.ready || snapshot.stale || !isHistoryCacheReceipt(snapshot.readReceipt)) return false
      if (!isHistoryCacheReceipt(row.cacheReceipt) || cameAfterRead(row)) return false
      if (readWasEmpty) return true
      const mayBeUnsaved = isRunning && rowTime(row) >= lastQuestionMs
      return !history.has(rowName(row)) && !this.isStreaming(row) && !mayBeUnsaved
    }

    this.updatePending(live, history, isGone)
    if (!snapshot.ready) return { messages, pending: new Set(this.pending), tail: EMPTY }
    for (const name of this.pending) {
      const row = live.get(name)
      const saved = history.get(name)
      if (row) history.set(name, saved ? liveContentWithHistoryOrder(row, saved) : row)
    }
    for (const name of this.tail) {
      const row = live.get(name)
      // Rows of an earlier visit have no receipt: they only filled in until the computer had been asked.
      const isTold = history.has(name) || (!snapshot.stale && !isHistoryCacheReceipt(row?.cacheReceipt))
      if (!row || isGone(row) || (isTold && !cameAfterRead(row))) this.tail.delete(name)
    }
    const endMs = snapshot.stale ? historyViewEndMs(snapshot) : 0
    for (const [name, row] of live) {
      if (row.role !== 'user' && row.role !== 'assistant') continue
      const saved = history.get(name)
      const isNewer = cameAfterRead(row)
      const mayBeNewer = !isHistoryCacheReceipt(row.cacheReceipt) && snapshot.stale === true && rowTime(row) > endMs
      if (isNewer || (!saved && mayBeNewer)) this.tail.add(name)
      if (saved ? isNewer : this.tail.has(name))
        history.set(name, saved ? liveContentWithHistoryOrder(row, saved) : row)
    }
    return {
      messages: [...history.values()].sort((a, b) => rowTime(a) - rowTime(b) || rowNumber(a) - rowNumber(b)),
      pending: new Set(this.pending),
      tail: this.tail.size > 0 ? new Set(this.tail) : EMPTY,
    }
  }

  private updatePending(
    live: ReadonlyMap<string, MessageRow>,
    history: ReadonlyMap<string, MessageRow>,
    isGone: (row: MessageRow) => boolean,
  ): void {
    for (const name of this.pending) if (!live.has(name)) this.pending.delete(name)
    for (const [name, row] of live) {
      if (row.role !== 'assistant') continue
      const saved = history.get(name)
      if (isGone(row)) this.pending.delete(name)
      else if (this.isStreaming(row)) this.pending.add(name)
      else if (saved && !this.isStreaming(saved) && !savedBodyIsPrefixOf(saved, row)) this.pending.delete(name)
    }
  }
}

const rowNumber = (row: MessageRow) => (typeof row.rowid === 'number' ? row.rowid : 0)

function historyRows({ items, details }: HistoryViewSnapshot): Map<string, MessageRow> {
  const rows = historyViewLeaves(items).flatMap((leaf) => (leaf.type === 'messages' ? leaf.messages : []))
  for (const detail of details.values()) rows.push(...detail.messages)
  return new Map(rows.map((row) => [rowName(row), row]))
}
