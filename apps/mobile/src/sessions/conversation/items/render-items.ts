import type { ReactElement } from 'react'
import type { HistoryWorkBinding } from '../../history-view/history-view-types'
import type { PendingSendItem } from '../../outbox/pending/pending-send-item'
import { lastingRowId } from '../../presentation/messages/message-order'
import type { AgentTaskUpdate } from '../agents/agent-task-updates'
import type { NormalizedMessage } from '../messages/normalized-message'

export interface PlanTodo {
  content: string
  status: 'pending' | 'in_progress' | 'completed'
  activeForm?: string
}

export type SubagentStatus = 'running' | 'completed' | 'failed' | 'stopped'
export interface SubagentGroupItem {
  type: 'subagent_group'
  key: string
  sourceClientId?: string
  header: { description: string | null; subagentType: string | null }
  childItems: MessageRenderItem[]
  /** What the subagent returned. */
  summary: string | null
  status: SubagentStatus
  durationMs?: number
  deferred?: HistoryWorkBinding
}

/** One row of the conversation list. The key stays the same while the conversation is rebuilt. */
export type MessageRenderItem =
  | { type: 'message'; key: string; message: NormalizedMessage }
  | { type: 'thinking'; key: string; message: NormalizedMessage; durationMs?: number; redacted: boolean }
  | { type: 'tool_group'; key: string; tools: NormalizedMessage[] }
  | { type: 'tool_media'; key: string; tools: NormalizedMessage[] }
  | { type: 'todo'; key: string; todos: PlanTodo[]; createdAt: string; isStreaming: boolean }
  | {
      type: 'agent_task'
      key: string
      /** Absent for a task whose call is not loaded. */
      toolCall?: NormalizedMessage
      update?: AgentTaskUpdate
      createdAt: string
    }
  | {
      type: 'work_group'
      key: string
      children: MessageRenderItem[]
      durationMs?: number
      isStreaming: boolean
      startedAtMs?: number
      teammateJournal?: true
      /** Work whose rows stay at the computer until somebody opens it. */
      deferred?: HistoryWorkBinding
    }
  | SubagentGroupItem
  | { type: 'fork_origin'; key: string; parentSessionId: string; forkedAtMessageId: string }
  | PendingSendItem
  /** A row of a conversation that is no task's, drawn by the feature that it belongs to. */
  | {
      type: 'drawn'
      key: string
      row: ReactElement
      /** Stands at the end without being news. */
      isAside?: boolean
    }

export interface MessageRenderOptions {
  isSessionStreaming?: boolean
  /** Whether tasks whose call is not loaded get cards of their own. */
  renderOrphanTaskUpdates?: boolean
}

/** The id that most keys are made of. */
export const messageItemId = ({ source }: NormalizedMessage): string => lastingRowId(source) ?? 'unknown'
