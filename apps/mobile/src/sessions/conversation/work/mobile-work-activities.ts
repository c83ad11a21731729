/*
 * Turns the render items of a conversation into the shape that the shared activity projection
 * takes, and compares its results. Thinking and tool groups carry their messages along; other
 * items pass only their key. Each activity message keeps its normalized message, which the
 * comparison at the end relies on.
 */
import { isSameIntent } from 'tamber-shared/tool-calls/shell/command-intent'
import {
  type ActivityMessage,
  projectRecentWorkActivities,
  projectWorkActivities,
  type ToolActivity,
  type WorkChild,
} from 'tamber-shared/tool-calls/work-activities'
import { asRecord, readName } from '@/lib/read-record'
import { lastingRowId } from '../../presentation/messages/message-order'
import type { MessageRenderItem } from '../items/render-items'
import type { NormalizedMessage } from '../messages/normalized-message'

export interface MobileActivityMessage extends ActivityMessage {
  normalized: NormalizedMessage
}

/**
 * Results and settled marks are filed under this same id, which is also the `clientId` of the
 * message. A different id in one of the three places would part a call from its result.
 */
const activityId = ({ source, key }: NormalizedMessage) => lastingRowId(source) ?? key

function activityMessage(message: NormalizedMessage, thinkingRedacted = false): MobileActivityMessage {
  const content = asRecord(message.source.content)
  return {
    clientId: activityId(message),
    content: message.body,
    toolName: readName(content?.toolName) ?? readName(content?.name) ?? message.label,
    toolInput: content?.input,
    thinkingRedacted,
    normalized: message,
  }
}

function workChild(item: MessageRenderItem): WorkChild<MobileActivityMessage> {
  const { key } = item
  if (item.type === 'thinking') return { kind: 'thinking', key, message: activityMessage(item.message, item.redacted) }
  if (item.type !== 'tool_group') return { kind: 'other', key }
  const { tools } = item
  // Only tools with a non-empty `secondaryBody` get an entry in the result map, and only an
  // explicit `toolSettled === true` counts as settled; an undefined one does not.
  return {
    ...{ kind: 'tools', key, toolCalls: tools.map((tool) => activityMessage(tool)) },
    resultMap: new Map(
      tools.flatMap((tool) => (tool.secondaryBody ? [[activityId(tool), tool.secondaryBody] as const] : [])),
    ),
    settledIds: new Set(tools.filter(({ toolSettled }) => toolSettled === true).map(activityId)),
  }
}

export const projectMobileWorkActivities = (
  items: readonly MessageRenderItem[],
  running: boolean,
  keepAllReads = false,
) => projectWorkActivities(items.map(workChild), running, keepAllReads)

/**
 * The limit applies after the conversion, so the whole list of items is still mapped on each call.
 */
export const projectRecentMobileWorkActivities = (
  items: readonly MessageRenderItem[],
  running: boolean,
  limit: number,
) => projectRecentWorkActivities(items.map(workChild), running, limit)

/** Whether two activities show the same. */
export function sameMobileWorkToolActivity(
  a: ToolActivity<MobileActivityMessage>,
  b: ToolActivity<MobileActivityMessage>,
): boolean {
  if (a === b) return true
  // The normalized message is compared by reference: one that was built anew counts as different
  // even with equal content. Status and result are compared separately because they belong to the
  // activity, not to that message.
  return (
    a.key === b.key &&
    a.message.normalized === b.message.normalized &&
    a.status === b.status &&
    a.toolResult === b.toolResult &&
    isSameIntent(a.intentOverride, b.intentOverride)
  )
}
