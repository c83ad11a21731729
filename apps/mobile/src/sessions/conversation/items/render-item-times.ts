/*
 * Finds when a row of the conversation begins, when it ends, and which child names a group. Start
 * and end both rest on `itemCreatedAt`, whose text becomes a number through `itemTimestamp`.
 * Groups of work ask their children by calling the same functions again.
 */
import { laterOf, timeOfText } from '../messages/row-readers'
import { type MessageRenderItem, messageItemId } from './render-items'

/** Empty when the item has none. */
export function itemCreatedAt(item: MessageRenderItem): string {
  switch (item.type) {
    case 'tool_group':
    case 'tool_media':
      return item.tools[0]?.createdAt ?? ''
    case 'todo':
    case 'agent_task':
      return item.createdAt
    case 'work_group':
      return item.children[0] ? itemCreatedAt(item.children[0]) : ''
    case 'message':
    case 'thinking':
      return item.message.createdAt
    default:
      return ''
  }
}

export const itemTimestamp = (item: MessageRenderItem): number | null => timeOfText(itemCreatedAt(item))

export function itemEndTimestamp(item: MessageRenderItem): number | null {
  const start = itemTimestamp(item)
  switch (item.type) {
    case 'tool_group':
    case 'tool_media':
      // Each call counts with its creation and its settling, so a call that has not settled still
      // gives a time.
      return laterOf(...item.tools.flatMap((tool) => [timeOfText(tool.createdAt), timeOfText(tool.settledAt)])) ?? start
    case 'agent_task': {
      const { update, toolCall } = item
      // The update's own times win over the creation time of the call.
      const changed = timeOfText(update?.updatedAt ?? update?.createdAt ?? toolCall?.createdAt)
      return laterOf(changed ?? start, timeOfText(toolCall?.settledAt))
    }
    case 'work_group':
      return laterOf(...item.children.map(itemEndTimestamp))
    case 'thinking':
      // A missing, infinite or negative duration counts as zero, so the end never precedes the
      // start: 1000 with 250 ms gives 1250, with -5 it stays 1000.
      return start === null ? null : start + Math.max(0, Number.isFinite(item.durationMs) ? (item.durationMs ?? 0) : 0)
    default:
      return start
  }
}

/** Names a group after one of its children, so that it keeps its key while it grows. */
export function workChildKey(item: MessageRenderItem): string {
  switch (item.type) {
    case 'tool_group':
      return item.tools[0] ? messageItemId(item.tools[0]) : 'unknown'
    case 'todo':
      return item.key.replace(/^todo-/, '')
    case 'agent_task':
      return item.toolCall ? messageItemId(item.toolCall) : item.key
    case 'work_group':
      return item.key
    case 'message':
    case 'thinking':
      return messageItemId(item.message)
    default:
      return 'unknown'
  }
}
