/*
 * Reduces a snapshot to counts and flags, so that a log entry carries no message text.
 */
import { historyViewLeaves } from 'tamber-shared/history/history-items'
import type { HistoryViewSnapshot } from './history-view-types'

export type HistoryViewChange = 'cache' | 'latest' | 'older' | 'fallback' | 'details' | 'reset'

/** What a change left in a view, in figures for the log. */
export interface HistoryViewDiagnostic {
  source: HistoryViewChange
  previousItemCount: number
  itemCount: number
  messageCount: number
  detailMessageCount: number
  ready: boolean
  stale: boolean
}

/**
 * The snapshot is the one after the change, so the earlier item count has to be passed in.
 */
export function describeHistoryView(
  source: HistoryViewChange,
  { details, items, ready, stale }: HistoryViewSnapshot,
  previousItemCount: number,
): HistoryViewDiagnostic {
  // Used for two separate sums: rows shown directly as messages, and rows kept behind work,
  // including work that is closed by now.
  const countRows = (lists: { messages: unknown[] }[]) => lists.reduce((sum, { messages }) => sum + messages.length, 0)
  return {
    ...{ source, previousItemCount, itemCount: items.length, ready, stale: stale === true },
    messageCount: countRows(historyViewLeaves(items).filter((leaf) => leaf.type === 'messages')),
    detailMessageCount: countRows([...details.values()]),
  }
}
