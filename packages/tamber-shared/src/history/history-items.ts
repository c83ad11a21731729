import type {
  HistoryMessagesItem,
  HistoryRow,
  HistoryViewItem,
  HistoryWorkItem,
  HistoryWorkReference,
  HistoryWorkSummary,
} from '../records.ts'

export const HISTORY_VIEW_VERSION = 1
/** What one page holds at most, as hosts make them. */
export const HISTORY_VIEW_PAGE_ITEMS = 20
export const HISTORY_VIEW_PAGE_BYTES = 1_048_576
export const HISTORY_DETAIL_PAGE_BYTES = 262_144
export const HISTORY_WORK_PATCH_CHANNEL = 'tamber:history-work-patch'

/** Begins the id of a row that is still being written; its client id follows. */
export const HISTORY_LIVE_PREFIX = 'history-live:'

export const isRowNamed = (row: Pick<HistoryRow, 'id' | 'clientId'>, id: string): boolean =>
  row.id === id || (id.startsWith(HISTORY_LIVE_PREFIX) && row.clientId === id.slice(HISTORY_LIVE_PREFIX.length))

/** The items as they are shown: what contains others gives way to them. */
export function historyViewLeaves(items: readonly HistoryViewItem[]): HistoryViewItem[] {
  return items.flatMap((item) => (item.type === 'work' && item.children ? historyViewLeaves(item.children) : item))
}

/** All work that can be opened, in order. */
export function historyWorkSummaries(items: readonly HistoryViewItem[]): HistoryWorkSummary[] {
  return historyViewLeaves(items).flatMap((leaf) => {
    if (leaf.type === 'messages') return leaf.deferred ?? []
    return leaf.summary.preview ? [leaf.summary, leaf.summary.preview] : leaf.summary
  })
}

export function mapHistoryViewMessages(
  items: readonly HistoryViewItem[],
  change: (messages: HistoryRow[]) => HistoryRow[],
): HistoryViewItem[] {
  return items.map((item): HistoryMessagesItem | HistoryWorkItem => {
    if (item.type === 'messages') return { ...item, messages: change(item.messages) }
    return { ...item, ...(item.children && { children: mapHistoryViewMessages(item.children, change) }) }
  })
}

/** What the computer needs to find the work again. */
export function workReference(summary: HistoryWorkSummary): HistoryWorkReference {
  const { key, firstMessageId, lastMessageId, firstStoredMessageId, lastStoredMessageId } = summary
  const { liveMessageIds, parentToolUseId } = summary
  return {
    ...{ key, firstMessageId, lastMessageId },
    ...(firstStoredMessageId && { firstStoredMessageId }),
    ...(lastStoredMessageId && { lastStoredMessageId }),
    ...(liveMessageIds && { liveMessageIds: [...liveMessageIds] }),
    ...(parentToolUseId && { parentToolUseId }),
  }
}
