import type { HistoryDetailPage, HistoryRow, HistoryViewItem, HistoryViewPage } from 'tamber-shared/records'

type HeldView = Pick<HistoryViewPage, 'items' | 'hasMore' | 'nextCursor'>

const firstIdOf = (item: HistoryViewItem) => (item.type === 'work' ? item.summary.firstMessageId : item.messages[0]?.id)
const startOf = (item: HistoryViewItem) =>
  item.type === 'work' ? item.summary.startedAtMs : Date.parse(item.messages[0]?.createdAt ?? '')

/** Where the page begins among the held items; -1 when they don't meet. */
function historyPrefixBoundary(page: HistoryViewPage, held: readonly HistoryViewItem[]): number {
  const [first] = page.items
  if (!first) return -1
  const id = firstIdOf(first)
  return held.findIndex((item) => item.key === first.key || (id !== undefined && firstIdOf(item) === id))
}

/** The fresh newest page behind the older items that are held already. */
export function retainHistoryViewPrefix(page: HistoryViewPage, held: HeldView): HistoryViewPage {
  const boundary = page.hasMore ? historyPrefixBoundary(page, held.items) : -1
  if (boundary <= 0) return page
  const items = [...held.items.slice(0, boundary), ...page.items]
  return { ...page, items, hasMore: held.hasMore, nextCursor: held.nextCursor }
}

/** An older page before the items that are held, each of them once. */
export function prependHistoryPage(older: HistoryViewPage, held: readonly HistoryViewItem[]): HistoryViewItem[] {
  const keys = new Set(older.items.map(({ key }) => key))
  return [...older.items, ...held.filter(({ key }) => !keys.has(key))]
}

/**
 * Much may have happened since the view was last read: reads on until the newest page meets what is held, so that no
 * hole stays between. Null when it is no longer wanted.
 */
export async function readContinuousHistoryPage(
  newest: HistoryViewPage,
  held: HeldView | null | undefined,
  readOlder: (cursor: string) => Promise<HistoryViewPage | null | undefined>,
  isCurrent: () => boolean,
): Promise<HistoryViewPage | null> {
  let page = newest
  const seen = new Set<string>()
  const hasGap = () => {
    const [first] = page.items
    const [heldFirst] = held?.items ?? []
    if (!first || !heldFirst || !held || !page.hasMore) return false
    return historyPrefixBoundary(page, held.items) < 0 && startOf(first) >= startOf(heldFirst)
  }
  while (isCurrent() && hasGap()) {
    const cursor = page.nextCursor
    if (!cursor || seen.has(cursor)) throw new Error('History page cursor did not advance')
    seen.add(cursor)
    const older = await readOlder(cursor)
    if (!isCurrent()) return null
    if (!older) throw new Error('History page is unavailable while filling a gap')
    const keys = new Set(page.items.map(({ key }) => key))
    page = { ...older, items: [...older.items.filter(({ key }) => !keys.has(key)), ...page.items] }
  }
  return isCurrent() ? page : null
}

/** Hands over the rows of one piece of work, page by page. */
export async function readHistoryWorkDetails(read: {
  initialCursor?: string | null
  readPage: (cursor: string | null) => Promise<HistoryDetailPage>
  isCurrent: () => boolean
  onPage: (messages: HistoryRow[]) => void
}): Promise<void> {
  let cursor = read.initialCursor ?? null
  const seen = new Set(cursor ? [cursor] : [])
  while (read.isCurrent()) {
    const page = await read.readPage(cursor)
    if (!read.isCurrent()) return
    read.onPage(page.messages)
    if (!page.hasMore) return
    cursor = page.nextCursor
    if (!cursor || seen.has(cursor)) throw new Error('History detail cursor did not advance')
    seen.add(cursor)
  }
}
