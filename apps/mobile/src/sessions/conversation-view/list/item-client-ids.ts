/*
 * Searches render items for messages, either by client id or for the first or last one from the
 * user. The search by id goes down into work groups and subagent groups, while the searches for
 * user messages enter work groups only. All of them give undefined when nothing fits, and a match
 * deep inside a group can still be reported under the key of the outermost item.
 */
import type { MessageRenderItem } from '../../conversation/items/render-items'
import type { NormalizedMessage } from '../../conversation/messages/normalized-message'

/** What a message or tool call is known by on every device. */
export const clientIdOf = ({ source, key }: NormalizedMessage): string => source.clientId || source.id || key

/** The result key when the item, or anything inside it, has the client id. */
export function findClientIdInRenderItem(
  item: MessageRenderItem,
  clientId: string,
  resultKey: string,
): string | undefined {
  const isIt = (message: NormalizedMessage | undefined) => message !== undefined && clientIdOf(message) === clientId
  // The result key is handed down unchanged and compared with undefined, so an empty key would
  // still count as a find.
  const search = (items: readonly MessageRenderItem[]) =>
    items.some((child) => findClientIdInRenderItem(child, clientId, resultKey) !== undefined)
  switch (item.type) {
    case 'message':
    case 'thinking':
      return isIt(item.message) ? resultKey : undefined
    case 'tool_group':
      return item.tools.some(isIt) ? resultKey : undefined
    case 'agent_task':
      return isIt(item.toolCall) ? resultKey : undefined
    case 'work_group':
      return search(item.children) ? resultKey : undefined
    case 'subagent_group':
      return search(item.childItems) ? resultKey : undefined
    default:
      return undefined
  }
}

/**
 * Passes the key of the top-level item, so a message nested in a work group yields the group's
 * key, which is the row to look for in the list.
 */
export const findMobileRenderItemKeyByClientId = (
  items: readonly MessageRenderItem[],
  clientId: string,
): string | undefined => items.find((item) => findClientIdInRenderItem(item, clientId, item.key) !== undefined)?.key

export function findFirstUserMessageClientIdInItem(item: MessageRenderItem): string | undefined {
  if (item.type === 'message') return item.message.kind === 'user' ? clientIdOf(item.message) : undefined
  if (item.type !== 'work_group') return
  for (const child of item.children) {
    const found = findFirstUserMessageClientIdInItem(child)
    if (found) return found
  }
}

type UserMessageTest = (message: NormalizedMessage) => boolean

/**
 * Walks backwards and calls findLastInItem, which calls back here for work groups. The first hit
 * is therefore the last message in reading order, also across nested groups.
 */
function findLast(items: readonly MessageRenderItem[], counts: UserMessageTest): string | undefined {
  for (let index = items.length - 1; index >= 0; index--) {
    const found = findLastInItem(items[index] as MessageRenderItem, counts)
    if (found) return found
  }
}

function findLastInItem(item: MessageRenderItem, counts: UserMessageTest): string | undefined {
  if (item.type === 'work_group') return findLast(item.children, counts)
  const isCounted = item.type === 'message' && item.message.role === 'user' && counts(item.message)
  return isCounted ? clientIdOf(item.message) : undefined
}

const isWrittenByUser: UserMessageTest = ({ isSyntheticTrigger, systemCardType }) =>
  !isSyntheticTrigger && !systemCardType

/**
 * Every user message counts except one delivered as 'steer': after an ordinary input followed by a
 * steering one, the ordinary input is found. Missing or null metadata counts as a start. Unlike
 * isWrittenByUser, this lets synthetic triggers and system cards through.
 */
const startsTurn: UserMessageTest = ({ source }) =>
  (source.agentMeta as { delivery?: unknown } | null | undefined)?.delivery !== 'steer'

export const findLastUserMessageClientIdInItem = (item: MessageRenderItem) => findLastInItem(item, isWrittenByUser)

export const findLastUserMessageClientId = (items: readonly MessageRenderItem[]) => findLast(items, isWrittenByUser)

export const findLastUserInputClientIdInItem = (item: MessageRenderItem) => findLastInItem(item, startsTurn)

/** The input that the agent's running or last turn answers. */
export const findLastUserInputClientId = (items: readonly MessageRenderItem[]) => findLast(items, startsTurn)
