import { HISTORY_VIEW_VERSION, mapHistoryViewMessages } from 'tamber-shared/history/history-items'
import type { HistoryViewItem, HistoryWorkSummary } from 'tamber-shared/records'
import { asRecord, parseJson, readNumber, readText } from '@/lib/read-record'
import type { HistoryCacheReceipt, HistoryViewSnapshot, HistoryWorkDetail } from '../history-view-types'
import { settleStreamingRow } from './cached-rows'
import { type HistoryDiskAuthority, historyDisk } from './history-disk-authority'
import { HISTORY_DISK_ITEM_BYTES, historyValueBytes } from './history-disk-store'

interface StoredHistoryView {
  version: typeof HISTORY_VIEW_VERSION
  readReceipt?: HistoryCacheReceipt
  items: HistoryViewItem[]
  details: [string, HistoryWorkDetail][]
  expanded: string[]
  nextCursor: string | null
  hasMore: boolean
}

const MAX_NESTING = 32
const MAX_STORED_BYTES = HISTORY_DISK_ITEM_BYTES - 1_024

const areTexts = (...values: unknown[]) => values.every((value) => readText(value) !== null)
const isListOf = (value: unknown, fits: (entry: unknown) => boolean): value is unknown[] =>
  Array.isArray(value) && value.every(fits)

function isRow(value: unknown): boolean {
  const row = asRecord(value)
  return !!row && areTexts(row.id, row.clientId, row.role, row.createdAt)
}

function isSummary(value: unknown, depth = 0): boolean {
  const summary = asRecord(value)
  if (!summary || depth > MAX_NESTING) return false
  const { key, firstMessageId, lastMessageId, revision, parentToolUseId, preview } = summary
  const figures = [summary.startedAtMs, summary.endedAtMs, summary.messageCount, summary.toolCount]
  return (
    areTexts(key, firstMessageId, lastMessageId, revision, parentToolUseId ?? '') &&
    figures.every((figure) => readNumber(figure) !== null) &&
    typeof summary.isStreaming === 'boolean' &&
    (preview === undefined || isSummary(preview, depth + 1))
  )
}

function isItem(value: unknown, level: number): boolean {
  const item = asRecord(value)
  if (!item || !areTexts(item.key)) return false
  if (item.type === 'messages')
    return isListOf(item.messages, isRow) && (item.deferred === undefined || isSummary(item.deferred))
  const { children } = item
  const fitsBelow = () => level < MAX_NESTING && isListOf(children, (child) => isItem(child, level + 1))
  return item.type === 'work' && isSummary(item.summary) && (children === undefined || fitsBelow())
}

function isStoredDetail(value: unknown): boolean {
  if (!Array.isArray(value) || value.length !== 2) return false
  const detail = asRecord(value[1])
  if (detail?.complete !== true || detail.loading !== false) return false
  return areTexts(value[0], detail.revision, detail.lastMessageId) && isListOf(detail.messages, isRow)
}

function readStoredView(text: string): StoredHistoryView | null {
  const view = asRecord(parseJson(text))
  const isValid =
    view?.version === HISTORY_VIEW_VERSION &&
    isListOf(view.items, (item) => isItem(item, 0)) &&
    typeof view.hasMore === 'boolean' &&
    (view.nextCursor === null || areTexts(view.nextCursor)) &&
    isListOf(view.expanded, (key) => areTexts(key)) &&
    isListOf(view.details, isStoredDetail)
  return isValid ? (view as unknown as StoredHistoryView) : null
}

/** A session's history as it was shown last. */
export async function readHistoryDisk(authority: HistoryDiskAuthority): Promise<HistoryViewSnapshot | null> {
  const text = authority.current() ? await historyDisk().read(authority.key, authority.current) : null
  const view = text !== null && authority.current() ? readStoredView(text) : null
  if (!view) return null
  const { version, ...members } = view
  const sets = { details: new Map(view.details), expanded: new Set(view.expanded) }
  return { ...members, ...sets, ready: true, loading: false, error: null }
}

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
    return await historyDisk().write(authority.key, JSON.stringify(view), authority.current)
  } catch {
    return false
  }
}

export function fitsHistoryDisk({ items, details, expanded, nextCursor }: HistoryViewSnapshot): boolean {
  return historyValueBytes([items, details, expanded, nextCursor], MAX_STORED_BYTES) <= MAX_STORED_BYTES
}
