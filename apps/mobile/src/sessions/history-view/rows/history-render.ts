import { historyWorkSummaries } from 'tamber-shared/history/history-items'
import type { HistoryWorkSummary, MessageRow } from 'tamber-shared/records'
import type { HistoryView } from '../history-view-controller'
import type { HistoryViewSnapshot, HistoryWorkBinding } from '../history-view-types'
import { bindHistoryWork } from './history-bindings'
import { type HistoryLayout, layOutHistory } from './history-layout'
import { rowName, rowTime } from './history-live-rows'

export interface HistoryRenderInput<Item> {
  view: HistoryView
  snapshot: HistoryViewSnapshot
  /** What the phone holds of the session, in time order. */
  liveMessages: readonly MessageRow[]
  /** Rows that are still being written. */
  isLive?: (row: MessageRow) => boolean
  /** Answers that the history does not hold to their end yet. */
  pendingHandoff?: ReadonlySet<string>
  /** Rows that the history lacks and that belong to its end. */
  staleTail?: ReadonlySet<string>
  /** What this phone sent and still follows. */
  isLocalUser?: (row: MessageRow) => boolean
  /** Other rows that only this phone has. */
  isLocalMessage?: (row: MessageRow) => boolean
  streaming: boolean
  build: (rows: MessageRow[], streaming: boolean, artifacts: Record<string, unknown>[]) => Item[]
  structure: {
    /** Stands for the work until its rows are there; `build` puts it into a group. */
    placeholder: (summary: HistoryWorkSummary) => MessageRow
    children: (item: Item) => readonly Item[] | undefined
    /** Client ids of the rows that the item was made of. */
    sourceIds: (item: Item) => readonly string[]
    rebuild: (item: Item, children: Item[], binding?: HistoryWorkBinding) => Item
  }
}

const NONE: ReadonlySet<string> = new Set()

/** The conversation from its folded history and from what happened since. */
export function renderHistoryView<Item>(input: HistoryRenderInput<Item>): Item[] {
  const { snapshot, liveMessages, streaming, build, structure } = input
  const pending = input.pendingHandoff ?? NONE
  const isLocal = (row: MessageRow) => input.isLocalUser?.(row) === true || input.isLocalMessage?.(row) === true
  const isPending = (row: MessageRow) => row.role === 'assistant' && pending.has(rowName(row))
  const isTail = (row: MessageRow) => input.staleTail?.has(rowName(row)) === true && !isLocal(row)
  const isLive = (row: MessageRow) => input.isLive?.(row) === true || isPending(row) || isTail(row)

  const liveRows = new Map(liveMessages.filter(isLive).map((row) => [rowName(row), row]))
  const layout = layOutHistory(snapshot, liveRows, structure.placeholder)
  const { endMs, placed, rows } = layout
  const isWaiting = (row: MessageRow) => isPending(row) && !placed.has(rowName(row))
  // Their order is that in which they began, whatever their times say by now.
  const waiting = [...pending].flatMap((name) => {
    const row = liveRows.get(name)
    return row && isWaiting(row) ? row : []
  })
  const ordered = liveMessages.map((row) => (isWaiting(row) ? (waiting.shift() ?? row) : row))

  for (const row of ordered) {
    if (!isLive(row) || placed.has(rowName(row))) continue
    const time = rowTime(row)
    if (isTail(row) && !isPending(row) && time < endMs) {
      const at = rows.findIndex((other) => rowTime(other) > time)
      rows.splice(at < 0 ? rows.length : at, 0, row)
    } else if (isTail(row) || isPending(row) || time >= endMs) rows.push(row)
    else continue
    placed.add(rowName(row))
  }
  insertLocalRows(layout, ordered, isLocal)

  const summaries = historyWorkSummaries(snapshot.items)
  const items = build(
    rows,
    streaming,
    summaries.flatMap(({ artifacts }) => artifacts ?? []),
  )
  return items.map((item) => bindItem(item, layout, input))
}

/** What only the phone has stands before the row that followed it there. */
function insertLocalRows(
  { rows, placed, placeholders }: HistoryLayout,
  liveMessages: readonly MessageRow[],
  isLocal: (row: MessageRow) => boolean,
): void {
  let follower: string | null = null
  for (const row of [...liveMessages].reverse()) {
    const name = rowName(row)
    // Closed work has a place too: opening it must not move what stands before it.
    if (!placed.has(name) && !placeholders.has(name)) {
      if (!isLocal(row)) continue
      const at = follower === null ? -1 : rows.findIndex((other) => rowName(other) === follower)
      rows.splice(at < 0 ? rows.length : at, 0, row)
      placed.add(name)
    }
    follower = name
  }
}

function bindItem<Item>(item: Item, layout: HistoryLayout, input: HistoryRenderInput<Item>): Item {
  const { children: childrenOf, rebuild, sourceIds } = input.structure
  const children = childrenOf(item)
  if (!children) return item
  const ownedBy = (part: Item) => sourceIds(part).flatMap((name) => layout.owners.get(name) ?? [])
  const summaries = new Set(ownedBy(item))
  const kept = children.flatMap((child) => {
    if (childrenOf(child)) return bindItem(child, layout, input)
    // A subagent's work belongs to the group of its own.
    for (const summary of ownedBy(child)) if (!summary.parentToolUseId) summaries.add(summary)
    return sourceIds(child).some((name) => layout.placeholders.has(name)) ? [] : [child]
  })
  if (summaries.size === 0) return rebuild(item, kept)
  return rebuild(item, kept, bindHistoryWork(input.view, input.snapshot, [...summaries]))
}
