/*
 * Saves a history view snapshot as JSON text under the authority's key and builds a snapshot from
 * that text again. Writing takes a view at rest only: streaming marks are settled and unfinished
 * details are left behind. Reading treats the text as unknown input and checks version and shape
 * before anything is used. Both ways ask `authority.current()` first and also hand it to the disk,
 * since it may change while they wait.
 */
import { HISTORY_VIEW_VERSION, mapHistoryViewMessages } from 'tamber-shared/history/history-items'
import { readHistoryPage, readHistoryRow } from 'tamber-shared/history/read-history'
import type { HistoryViewItem, HistoryWorkSummary } from 'tamber-shared/records'
import { asRecord, parseJson, readFitting, readText } from '@/lib/read-record'
import type { HistoryCacheReceipt, HistoryViewSnapshot, HistoryWorkDetail } from '../history-view-types'
import { settleStreamingRow } from './cached-rows'
import { type HistoryDiskAuthority, historyDisk } from './history-disk-authority'
import { HISTORY_DISK_ITEM_BYTES, historyValueBytes } from './history-disk-store'

/**
 * Details and expanded keys are arrays here, because JSON keeps neither a Map nor a Set.
 */
interface StoredHistoryView {
  version: typeof HISTORY_VIEW_VERSION
  readReceipt?: HistoryCacheReceipt
  items: HistoryViewItem[]
  details: [string, HistoryWorkDetail][]
  expanded: string[]
  nextCursor: string | null
  hasMore: boolean
}

/**
 * `fitsHistoryDisk` does not measure the version, the receipt, `hasMore` or the JSON keys. The
 * 1,024 bytes leave room for them.
 */
const MAX_STORED_BYTES = HISTORY_DISK_ITEM_BYTES - 1_024

/**
 * Null unless the detail is complete and has its key, revision and last message id. Loading and
 * error are set afresh, not read.
 */
function readStoredDetail(value: unknown): [string, HistoryWorkDetail] | null {
  if (!Array.isArray(value)) return null
  const detail = asRecord(value[1])
  const [key, revision, lastMessageId] = [value[0], detail?.revision, detail?.lastMessageId].map((text) =>
    readText(text),
  )
  if (key == null || revision == null || lastMessageId == null || detail?.complete !== true) return null
  const messages = readFitting(detail.messages, readHistoryRow)
  return [key, { revision, lastMessageId, messages, complete: true, loading: false, error: null }]
}

function readStoredView(text: string): StoredHistoryView | null {
  const view = asRecord(parseJson(text))
  // The version is compared before the page is read, so text of another version counts as no
  // stored view.
  const page = view?.version === HISTORY_VIEW_VERSION && Array.isArray(view.items) ? readHistoryPage(view) : null
  if (!view || !page) return null
  return {
    version: HISTORY_VIEW_VERSION,
    ...(view.readReceipt !== undefined && { readReceipt: view.readReceipt as HistoryCacheReceipt }),
    ...page,
    details: readFitting(view.details, readStoredDetail),
    expanded: readFitting(view.expanded, readText),
  }
}

/** A session's history as it was shown last. */
export async function readHistoryDisk(authority: HistoryDiskAuthority): Promise<HistoryViewSnapshot | null> {
  const text = authority.current() ? await historyDisk().read(authority.key, authority.current) : null
  // Asked a second time because the authority may have lapsed during the read.
  const view = text !== null && authority.current() ? readStoredView(text) : null
  if (!view) return null
  const { version, ...members } = view
  const sets = { details: new Map(view.details), expanded: new Set(view.expanded) }
  return { ...members, ...sets, ready: true, loading: false, error: null }
}

/**
 * A preview is a summary itself and may hold another one, so this goes down the whole chain.
 */
const settledSummary = (summary: HistoryWorkSummary): HistoryWorkSummary => ({
  ...summary,
  isStreaming: false,
  ...(summary.preview && { preview: settledSummary(summary.preview) }),
})
const settledItem = (item: HistoryViewItem): HistoryViewItem => {
  if (item.type === 'messages') return item.deferred ? { ...item, deferred: settledSummary(item.deferred) } : item
  const summary = settledSummary(item.summary)
  return { ...item, summary, ...(item.children && { children: item.children.map(settledItem) }) }
}

export async function writeHistoryDisk(
  authority: HistoryDiskAuthority,
  snapshot: HistoryViewSnapshot,
): Promise<boolean> {
  const { ready, loading, error, readReceipt, nextCursor, hasMore } = snapshot
  if (!authority.current() || !ready || loading || error || !fitsHistoryDisk(snapshot)) return false
  // A detail that is half read would come back as complete, as `readStoredDetail` knows no other
  // state.
  const details = [...snapshot.details].filter(([, detail]) => detail.complete && !detail.loading && !detail.error)
  const view: StoredHistoryView = {
    version: HISTORY_VIEW_VERSION,
    ...(readReceipt && { readReceipt }),
    items: mapHistoryViewMessages(snapshot.items, (rows) => rows.map(settleStreamingRow)).map(settledItem),
    details: details.map(([key, detail]) => [key, { ...detail, messages: detail.messages.map(settleStreamingRow) }]),
    expanded: [...snapshot.expanded],
    nextCursor,
    hasMore,
  }
  try {
    // The `await` matters: without it a failed write would reject past the catch instead of giving
    // false.
    return await historyDisk().write(authority.key, JSON.stringify(view), authority.current)
  } catch {
    return false
  }
}

export function fitsHistoryDisk({ items, details, expanded, nextCursor }: HistoryViewSnapshot): boolean {
  return historyValueBytes([items, details, expanded, nextCursor], MAX_STORED_BYTES) <= MAX_STORED_BYTES
}
