/*
 * Flattens a history snapshot into one list of message rows, in the order of its leaves. Work
 * leaves give a placeholder or the detail rows loaded for them, message leaves give their rows
 * with live content where the phone has it. Along the way it notes which names are real, which
 * stand in, and which work owns them, for joining live rows later.
 */
import { historyViewLeaves, isRowNamed } from 'tamber-shared/history/history-items'
import type { HistoryRow, HistoryWorkSummary, MessageRow } from 'tamber-shared/records'
import type { HistoryViewSnapshot } from '../history-view-types'
import { shownSummary } from './history-bindings'
import { liveContentWithHistoryOrder, rowName, rowTime } from './history-live-rows'

/** The rows of a view, before the live ones join them. */
export interface HistoryLayout {
  rows: MessageRow[]
  /** Names of the rows that are what they are, not placeholders. */
  placed: Set<string>
  placeholders: Set<string>
  /** The work to which a row belongs. */
  owners: Map<string, HistoryWorkSummary[]>
  /**
   * The latest end of a work or time of a message in the leaves, 0 when there are none.
   */
  endMs: number
}

/**
 * For rows a to e, a work from b to d gives b, c, d. Without d it runs to the end; without b it
 * gives nothing, though hasLast may still be true.
 */
function rowsBetween(rows: readonly HistoryRow[], { firstMessageId, lastMessageId }: HistoryWorkSummary) {
  const first = rows.findIndex((row) => isRowNamed(row, firstMessageId))
  const last = rows.findLastIndex((row) => isRowNamed(row, lastMessageId))
  return { rows: first < 0 ? [] : rows.slice(first, last < first ? undefined : last + 1), hasLast: last >= 0 }
}

export function layOutHistory(
  snapshot: HistoryViewSnapshot,
  liveRows: ReadonlyMap<string, MessageRow>,
  placeholder: (summary: HistoryWorkSummary) => MessageRow,
): HistoryLayout {
  const leaves = historyViewLeaves(snapshot.items)
  // Collected over all leaves first, so that details also leave out a message that only a later
  // leaf shows.
  const historyIds = new Set(leaves.flatMap((leaf) => (leaf.type === 'messages' ? leaf.messages.map(rowName) : [])))
  const layout: HistoryLayout = {
    ...{ rows: [], placed: new Set(), placeholders: new Set(), owners: new Map(), endMs: 0 },
  }
  const put = (row: MessageRow) => {
    layout.rows.push(row)
    layout.placed.add(rowName(row))
  }
  const own = (name: string, summary: HistoryWorkSummary) =>
    layout.owners.set(name, [...(layout.owners.get(name) ?? []), summary])

  const workRows = (summary: HistoryWorkSummary) => {
    const detail = snapshot.details.get(summary.key)
    // Details of an older revision do not count as whole, so an open preview may stand for the
    // work instead.
    const isWhole = detail?.complete && detail.revision === summary.revision
    const shown = isWhole ? summary : shownSummary(snapshot, summary)
    const all = snapshot.details.get(shown.key)?.messages ?? []
    const { rows, hasLast } = rowsBetween(all, shown)
    // A preview whose last row has not arrived shows all that is loaded, even if its first row is
    // missing too.
    return (shown !== summary && !hasLast ? all : rows).filter((row) => !historyIds.has(rowName(row)))
  }
  for (const leaf of leaves) {
    if (leaf.type === 'work') {
      const { summary } = leaf
      const rows = workRows(summary)
      const standIn = placeholder(summary)
      const name = rowName(standIn)
      own(name, summary)
      // A loaded row with the placeholder's name takes its place; otherwise the placeholder goes
      // before the rows.
      if (!rows.some((row) => rowName(row) === name)) {
        layout.rows.push(standIn)
        layout.placeholders.add(name)
      }
      for (const row of rows) {
        put(row)
        // The name was given to this work above; owning it again would list the summary twice.
        if (rowName(row) !== name) own(rowName(row), summary)
      }
      layout.endMs = Math.max(layout.endMs, summary.endedAtMs)
      continue
    }
    for (const row of leaf.messages) {
      const live = liveRows.get(rowName(row))
      put(live ? liveContentWithHistoryOrder(live, row) : row)
      layout.endMs = Math.max(layout.endMs, rowTime(row))
    }
    const { deferred } = leaf
    if (!deferred) continue
    // Ownership is noted even while no details are loaded, so the anchor row already leads to the
    // deferred work.
    own(deferred.anchorClientId ?? leaf.key, deferred)
    const details = snapshot.details.get(deferred.key)?.messages ?? []
    for (const row of rowsBetween(details, deferred).rows)
      if (!historyIds.has(rowName(row)) && !layout.placed.has(rowName(row))) put(row)
  }
  return layout
}
