import type { MessageRow } from 'tamber-shared/records'

/** A row that the agent is still writing has no number yet. */
export type HistoryRow = MessageRow & { id: string; clientId: string; rowid?: number }

/** Stands for a run of thinking and tool rows until somebody opens it. */
export interface WorkSummary {
  key: string
  anchorClientId: string
  parentToolUseId?: string
  model?: string
  firstMessageId: string
  lastMessageId: string
  firstStoredMessageId?: string
  lastStoredMessageId?: string
  liveMessageIds?: string[]
  startedAtMs: number
  endedAtMs: number
  messageCount: number
  toolCount: number
  isStreaming: boolean
  /** Changes with every change of any of its rows. */
  revision: string
  preview?: WorkSummary
  lines?: WorkLine[]
}
export type WorkLine =
  | { kind: 'thinking'; key: string; text: string; truncated?: true }
  | { kind: 'tool'; key: string; toolName: string; descriptor: object; status: 'running' | 'done'; hasError?: true }

export interface MessageItem {
  type: 'messages'
  key: string
  messages: HistoryRow[]
  /** Work of a subagent that hangs under the call in this item. */
  deferred?: WorkSummary
}
export interface WorkItem {
  type: 'work'
  key: string
  summary: WorkSummary
  children?: HistoryItem[]
}
export type HistoryItem = MessageItem | WorkItem
