/*
 * Draws a session whose history is folded, by giving the generic renderHistoryView what it must
 * know of mobile items. The caller's snapshot and held rows go in; renderHistoryView merges them,
 * has the ordinary item builder group them, then uses the item structure here to find which work
 * each group stands for. Work whose rows are not loaded enters as a made-up thinking row, so the
 * builder groups it like real work, and the binding step takes it out again by its client id.
 */
import type { HistoryWorkSummary, MessageRow } from 'tamber-shared/records'
import { momentText, type UnknownRecord } from '@/lib/read-record'
import type { AgentTaskUpdates } from '../../conversation/agents/agent-task-updates'
import { buildMobileMessageRenderItems } from '../../conversation/items/mobile-render-items'
import type { MessageRenderItem } from '../../conversation/items/render-items'
import { isLocalSystemCard } from '../../store/messages/message-identity'
import type { HistoryView } from '../history-view-controller'
import type { HistoryViewSnapshot } from '../history-view-types'
import { type HistoryRenderInput, renderHistoryView } from './history-render'

export interface SessionHistoryInput {
  view: HistoryView
  snapshot: HistoryViewSnapshot
  /** What the phone holds of the session. */
  messages: readonly MessageRow[]
  /**
   * This set and the next hold row names as rowName gives them; a missing set counts as empty.
   */
  pendingHandoff?: ReadonlySet<string>
  staleTail?: ReadonlySet<string>
  streaming: boolean
  /** User messages that this phone sent. */
  localUserClientIds: ReadonlySet<string>
  sessionId: string
  sessionSource?: string
  pendingQuestionIds?: ReadonlySet<string>
  /** A turn that the computer will take up again. */
  autoResumePending?: UnknownRecord | null
  taskUpdates?: AgentTaskUpdates
}

export const isStreamingRow = (row: MessageRow): boolean => row.agentMeta?.isStreaming === true

/** The rows of a conversation whose computer folds its history. */
export function buildMobileHistoryRenderItems(input: SessionHistoryInput): MessageRenderItem[] {
  const { sessionId, sessionSource, pendingQuestionIds, autoResumePending, taskUpdates } = input
  return renderHistoryView<MessageRenderItem>({
    ...{ view: input.view, snapshot: input.snapshot, liveMessages: input.messages, streaming: input.streaming },
    ...{ pendingHandoff: input.pendingHandoff, staleTail: input.staleTail },
    isLive: isStreamingRow,
    isLocalUser: ({ clientId = '' }) => input.localUserClientIds.has(clientId),
    isLocalMessage: isLocalSystemCard,
    // The rows arrive in their final order, with waiting answers as they began and local cards
    // before their follower. Sorting by time would undo that, hence preserveSourceOrder.
    build: (rows, isSessionStreaming) =>
      buildMobileMessageRenderItems(
        rows,
        {
          ...{ isSessionStreaming, sessionId, sessionSource, pendingQuestionIds, autoResumePending },
          preserveSourceOrder: true,
        },
        taskUpdates,
      ),
    structure: { placeholder: (summary) => placeholderRow(summary, sessionId), ...ITEM_STRUCTURE },
  })
}

/** Stands for work that nobody has opened: a thought that took as long as the work did. */
function placeholderRow(summary: HistoryWorkSummary, sessionId: string): MessageRow {
  const { anchorClientId, endedAtMs, firstMessageId, key, startedAtMs } = summary
  // Work with the key 'work-u1' and no anchor gets the clientId 'u1'. Running from 1000 to 4500
  // gives a duration of 3500; an end before the start gives 0.
  return {
    ...{ id: firstMessageId, clientId: anchorClientId ?? key.replace(/^work-/, ''), sessionId },
    role: 'thinking',
    content: { text: '', isRedacted: true, durationMs: Math.max(0, endedAtMs - startedAtMs) },
    createdAt: momentText(endedAtMs) ?? '',
    toolUseId: null,
    agentMeta: null,
  }
}

const ITEM_STRUCTURE: Omit<HistoryRenderInput<MessageRenderItem>['structure'], 'placeholder'> = {
  // Undefined marks a leaf, which the binding step returns untouched. An empty array still counts
  // as a group and can be bound.
  children: (item) => {
    if (item.type === 'work_group') return item.children
    return item.type === 'subagent_group' ? item.childItems : undefined
  },
  // These ids are looked up among the owners and placeholders of the layout, so they must be
  // client ids of rows, not item keys.
  sourceIds: (item) => {
    const ids = (...names: (string | undefined)[]) => names.filter((name) => name !== undefined)
    switch (item.type) {
      case 'subagent_group':
        return ids(item.sourceClientId)
      case 'message':
      case 'thinking':
        return ids(item.message.source.clientId)
      case 'tool_group':
      case 'tool_media':
        return ids(...item.tools.map(({ source }) => source.clientId))
      case 'agent_task':
        return ids(item.toolCall?.source.clientId)
      // A work_group has no ids of its own: its work is gathered from its children.
      default:
        return []
    }
  },
  // Without a binding no deferred member is added.
  rebuild: (item, children, deferred) => {
    if (item.type === 'work_group') return { ...item, children, ...(deferred && { deferred }) }
    if (item.type === 'subagent_group') return { ...item, childItems: children, ...(deferred && { deferred }) }
    return item
  },
}
