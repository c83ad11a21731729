/*
 * Ties the plugins of a turn to the first work group that follows the user row opening it. A turn
 * without plugins gets no entry, and its work groups are passed over.
 */
import type { MessageRenderItem } from '../items/render-items'
import { opensTurn, type PluginInvocation, type PluginInvocationsByTurn, turnIdOf } from './plugin-invocations'

/** The plugins shown beside the work of a turn. */
export interface PluginWorkEntry {
  plugins: readonly PluginInvocation[]
  sessionId?: string
  running: boolean
}

/** By the key of the first work group of each turn. */
export function companionPluginWorkEntries(
  items: readonly MessageRenderItem[],
  invocations?: PluginInvocationsByTurn,
): Map<string, PluginWorkEntry> {
  const entries = new Map<string, PluginWorkEntry>()
  let current: { entry: PluginWorkEntry; isPlaced: boolean } | null = null
  for (const item of items) {
    if (item.type === 'message' && item.message.kind === 'user' && opensTurn(item.message.source)) {
      const { source, pluginInvocations } = item.message
      // An empty list from the map still counts as an answer; the message's own list is used only
      // when the map has no entry for the turn.
      const plugins = invocations?.get(turnIdOf(source)) ?? pluginInvocations ?? []
      const entry = { plugins, ...(source.sessionId && { sessionId: source.sessionId }), running: false }
      current = plugins.length > 0 ? { entry, isPlaced: false } : null
    } else if (item.type === 'work_group' && current) {
      // The map holds this same object, so a later group of the turn that is streaming still marks
      // the entry as running.
      current.entry.running ||= item.isStreaming
      if (!current.isPlaced) entries.set(item.key, current.entry)
      current.isPlaced = true
    }
  }
  return entries
}
