import type { HistoryRow, HistoryViewItem, HistoryWorkLine } from 'tamber-shared/records'

/** The moment within this run of the app when a read began or a row came; orders them without trusting clocks. */
export interface HistoryCacheReceipt {
  run: string
  order: number
}

/** What is known of the rows behind one summary. */
export interface HistoryWorkDetail {
  messages: HistoryRow[]
  /** Of the summary for which they were read. */
  revision: string
  lastMessageId: string
  loading: boolean
  /** Every page was read. */
  complete: boolean
  error: unknown
}

export interface HistoryViewSnapshot {
  items: HistoryViewItem[]
  details: ReadonlyMap<string, HistoryWorkDetail>
  /** Keys of the work that is held open. */
  expanded: ReadonlySet<string>
  nextCursor: string | null
  hasMore: boolean
  loading: boolean
  ready: boolean
  error: unknown
  /** What is shown may be behind the computer. */
  stale?: boolean
  /** Of the read of the newest page that is shown. */
  readReceipt?: HistoryCacheReceipt
}

/** What a group of the conversation needs to open the work behind it. */
export interface HistoryWorkBinding {
  /** The view that holds the work. */
  owner: object
  key: string
  revision: string
  expanded: boolean
  /** The previews already show all of the work. */
  previewComplete: boolean
  lines?: HistoryWorkLine[]
  livePreview: boolean
  awaitingDetails: boolean
  loading: boolean
  failed: boolean
  /** Holds the work open, or only its newest rows, until released. */
  setVisible(visible: boolean, preview: boolean): () => void
  toggle(): void
  retry(): void
}
