/*
 * Lays the messages out as linear rows first and then folds runs of work among them, passing the
 * streaming flag to the second step.
 */
import type { AgentTaskUpdates } from './agent-task-updates'
import { buildLinearItems } from './linear-items'
import type { NormalizedMessage } from './normalized-message'
import type { MessageRenderItem, MessageRenderOptions } from './render-items'
import { RENDER_ITEM_RULES } from './work-groups'
import { groupWorkRuns } from './work-runs'

/** The messages as the conversation shows them: turns, with the agent's work folded into groups. */
export function buildMessageRenderItems(
  messages: readonly NormalizedMessage[],
  options: MessageRenderOptions = {},
  updates?: AgentTaskUpdates,
): MessageRenderItem[] {
  const isStreaming = options.isSessionStreaming === true
  // When the option is unset, tasks without a loaded call get cards while the session streams.
  const items = buildLinearItems(messages, updates, options.renderOrphanTaskUpdates ?? isStreaming)
  return groupWorkRuns(items, isStreaming, RENDER_ITEM_RULES)
}
