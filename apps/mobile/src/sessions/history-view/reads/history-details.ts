import { historyWorkSummaries } from 'tamber-shared/history/history-items'
import type { HistoryRow, HistoryViewItem } from 'tamber-shared/records'
import type { HistoryWorkDetail } from '../history-view-types'

type Details = ReadonlyMap<string, HistoryWorkDetail>

/** Room for the rows of work that nobody looks at any more. */
const MAX_CLOSED_DETAIL_CHARACTERS = 1_048_576
const MAX_CLOSED_CHARACTERS = 33_554_432

/** The lengths of all texts in a value. */
export function detailCharacters(value: unknown, counted = new Set<object>()): number {
  if (typeof value === 'string') return value.length
  if (typeof value !== 'object' || value === null || counted.has(value)) return 0
  counted.add(value)
  let total = 0
  for (const member of Object.values(value)) total += detailCharacters(member, counted)
  return total
}

/** Lets go of what was closed longest ago. Gives the same map back when all of it stays. */
export function trimCollapsedDetails(
  details: Details,
  expanded: ReadonlySet<string>,
  items: readonly HistoryViewItem[],
  isReading: (key: string) => boolean,
): Details {
  const summaries = new Map(historyWorkSummaries(items).map((summary) => [summary.key, summary]))
  const dropped = new Set<string>()
  let total = 0
  for (const [key, detail] of [...details].reverse()) {
    const summary = summaries.get(key)
    if (!summary) dropped.add(key)
    else if (!expanded.has(key) && !summary.isStreaming && !(detail.loading && isReading(key))) {
      const size = detailCharacters(detail.messages)
      if (size >= MAX_CLOSED_DETAIL_CHARACTERS || total + size > MAX_CLOSED_CHARACTERS) dropped.add(key)
      else total += size
    }
  }
  return dropped.size === 0 ? details : new Map([...details].filter(([key]) => !dropped.has(key)))
}

/** The rows with a page more; of a row that came twice the later copy counts. */
export function appendDetailRows(rows: readonly HistoryRow[], page: readonly HistoryRow[]): HistoryRow[] {
  const fresh = new Set(page.map(({ clientId }) => clientId))
  return [...rows.filter(({ clientId }) => !fresh.has(clientId)), ...page]
}

/** What did not change stays the same object, so that nobody draws it again. */
export function keepUnchangedItems(next: HistoryViewItem[], held: HistoryViewItem[]): HistoryViewItem[] {
  const known = new Map(held.map((item) => [item.key, item]))
  const items = next.map((item) => {
    const before = known.get(item.key)
    return before && (before === item || JSON.stringify(before) === JSON.stringify(item)) ? before : item
  })
  return items.length === held.length && items.every((item, at) => item === held[at]) ? held : items
}
