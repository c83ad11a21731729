/*
 * Checks history pages, items, summaries and rows of unknown shape and gives them their types. A
 * page reads its items, a work item its summary and then its children by the same function, one
 * level deeper. Readers give null for what they cannot use, and the lists are read entry by entry.
 */
import { asRecord, readFitting, readInteger, readMoment, readText } from '../read-record.ts'
import type { HistoryRow, HistoryViewItem, HistoryViewPage, HistoryWorkSummary } from '../records.ts'

/** Histories as computers answer them and as they lie on disk. What does not fit costs its own item. */

const MAX_NESTING = 32

/**
 * Only id and role are required. A missing `clientId` becomes the id and a missing `createdAt` an
 * empty text; a row that has both is returned as the same object, with its other fields unchecked.
 */
export function readHistoryRow(value: unknown): HistoryRow | null {
  const row = asRecord(value)
  const id = readText(row?.id)
  if (!row || id === null || readText(row.role) === null) return null
  const isWhole = typeof row.clientId === 'string' && typeof row.createdAt === 'string'
  const missing = !isWhole && { clientId: readText(row.clientId) ?? id, createdAt: readText(row.createdAt) ?? '' }
  return (missing ? { ...row, ...missing } : row) as unknown as HistoryRow
}

/** Later messages are placed by the end of the work before them: one impossible time would hide them all. */
function readSummary(value: unknown, depth = 0): HistoryWorkSummary | null {
  const summary = asRecord(value)
  if (!summary || depth > MAX_NESTING) return null
  // `parentToolUseId` may be absent, but a value that is not text costs the summary.
  const { key, firstMessageId, lastMessageId, revision, parentToolUseId = '' } = summary
  if ([key, firstMessageId, lastMessageId, revision, parentToolUseId].some((text) => readText(text) === null))
    return null
  const startedAtMs = readMoment(summary.startedAtMs) ?? 0
  const preview = readSummary(summary.preview, depth + 1)
  // The spread comes first so that the checked values replace the raw ones. With a start of 5,000
  // and an unreadable end, the end is 5,000 too. A bad preview is emptied without costing the
  // summary.
  return {
    ...(summary as unknown as HistoryWorkSummary),
    startedAtMs,
    endedAtMs: readMoment(summary.endedAtMs) ?? startedAtMs,
    messageCount: readInteger(summary.messageCount, 0) ?? 0,
    toolCount: readInteger(summary.toolCount, 0) ?? 0,
    isStreaming: summary.isStreaming === true,
    ...(summary.preview !== undefined && { preview: preview ?? undefined }),
  }
}

export function readHistoryItem(value: unknown, level = 0): HistoryViewItem | null {
  const item = asRecord(value)
  const key = readText(item?.key)
  // The limit keeps deeply nested input from exhausting the stack.
  if (!item || key === null || level > MAX_NESTING) return null
  if (item.type === 'messages') {
    // An unreadable `deferred` is left out and the messages stay, whereas a work item is nothing
    // without its summary.
    const deferred = readSummary(item.deferred)
    return {
      type: 'messages',
      key,
      messages: readFitting(item.messages, readHistoryRow),
      ...(deferred && { deferred }),
    }
  }
  const summary = item.type === 'work' ? readSummary(item.summary) : null
  if (!summary) return null
  // Absent children stay absent, so they can be told from an empty list.
  const children = item.children !== undefined && {
    children: readFitting(item.children, (child) => readHistoryItem(child, level + 1)),
  }
  return { type: 'work', key, summary, ...children }
}

/** Null when the computer has no history views. */
export function readHistoryPage(value: unknown): HistoryViewPage | null {
  const page = asRecord(value)
  return (
    page && {
      items: readFitting(page.items, (item) => readHistoryItem(item)),
      hasMore: page.hasMore === true,
      nextCursor: readText(page.nextCursor),
    }
  )
}
