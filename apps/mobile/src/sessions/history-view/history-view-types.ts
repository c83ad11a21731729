import type { MessageRow } from 'tamber-shared/records'

/** The moment within this run of the app when a read began or a row came; orders them without trusting clocks. */
export interface HistoryCacheReceipt {
  run: string
  order: number
}

export type HistoryWorkLine =
  | { kind: 'thinking'; key: string; text: string; truncated?: true }
  | {
      kind: 'tool'
      key: string
      toolName: string
      descriptor: Record<string, unknown>
      status: 'running' | 'done'
      hasError?: true
      /** The plugin that was called. */
      wisp?: { id: string; tool: string }
    }

/** Stands for a run of thinking and tool rows; the rows themselves are read when somebody opens it. */
export interface HistoryWorkSummary {
  key: string
  anchorClientId?: string
  /** Only on the work of a subagent: the call that started it. */
  parentToolUseId?: string
  model?: string
  firstMessageId: string
  lastMessageId: string
  /** Set when some of the rows are still being written and have no lasting id yet. */
  firstStoredMessageId?: string
  lastStoredMessageId?: string
  liveMessageIds?: string[]
  startedAtMs: number
  endedAtMs: number
  artifacts?: Record<string, unknown>[]
  messageCount: number
  toolCount: number
  isStreaming: boolean
  /** Changes with every change of any of its rows. */
  revision: string
  /** The newest rows of work that goes on, which can be opened alone. */
  preview?: HistoryWorkSummary
  lines?: HistoryWorkLine[]
}

/** Names a piece of work to the computer. */
export type HistoryWorkReference = Pick<
  HistoryWorkSummary,
  | 'key'
  | 'firstMessageId'
  | 'lastMessageId'
  | 'firstStoredMessageId'
  | 'lastStoredMessageId'
  | 'liveMessageIds'
  | 'parentToolUseId'
>

/** A row as histories hold it: always with both ids. */
export interface HistoryRow extends MessageRow {
  id: string
  clientId: string
}

export interface HistoryMessagesItem {
  type: 'messages'
  key: string
  messages: HistoryRow[]
  /** What a subagent did, under the call that started it. */
  deferred?: HistoryWorkSummary
}
export interface HistoryWorkItem {
  type: 'work'
  key: string
  summary: HistoryWorkSummary
  /** Stand in its place, in order. */
  children?: HistoryViewItem[]
}
export type HistoryViewItem = HistoryMessagesItem | HistoryWorkItem

export interface HistoryViewPage {
  /** Oldest first. */
  items: HistoryViewItem[]
  hasMore: boolean
  /** Of the next older page. */
  nextCursor: string | null
}
export interface HistoryDetailPage {
  messages: HistoryRow[]
  hasMore: boolean
  nextCursor: string | null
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
