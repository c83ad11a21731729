/*
 * Builds the flat list of rows from the messages, then folds runs of work into groups by the
 * shared rules, with the streaming state deciding how both steps treat unfinished work.
 */
import { groupWorkRuns } from 'tamber-shared/history/work-runs'
import type { AgentTaskUpdates } from '../agents/agent-task-updates'
import type { NormalizedMessage } from '../messages/normalized-message'
import { RENDER_ITEM_RULES } from '../work/work-groups'
import { buildLinearItems } from './linear-items'
import type { MessageRenderItem, MessageRenderOptions } from './render-items'

/** The messages as the conversation shows them: turns, with the agent's work folded into groups. */
export function buildMessageRenderItems(
  messages: readonly NormalizedMessage[],
  options: MessageRenderOptions = {},
  updates?: AgentTaskUpdates,
): MessageRenderItem[] {
  const isStreaming = options.isSessionStreaming === true
  // An explicit false from the caller holds even while streaming, since ?? gives way only to null
  // and undefined.
  const items = buildLinearItems(messages, updates, options.renderOrphanTaskUpdates ?? isStreaming)
  return groupWorkRuns(items, isStreaming, RENDER_ITEM_RULES)
}
