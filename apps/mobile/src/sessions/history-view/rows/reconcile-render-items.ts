import type { MessageRow } from 'tamber-shared/records'
import type { MessageRenderItem } from '../../conversation/items/render-items'
import type { NormalizedMessage } from '../../conversation/messages/normalized-message'
import { deepValueEqual } from '../../store/record-equality'
import type { HistoryWorkBinding } from '../history-view-types'

type Items = readonly MessageRenderItem[]

/** Gives unchanged rows back as the objects that they were, and an unchanged list as the list that it was. */
export function reconcileMobileMessageRenderItems(previous: Items, next: MessageRenderItem[]): Items {
  if (next.length === 0) return previous.length > 0 ? next : previous
  const held = new Map(previous.map((item) => [item.key, item]))
  for (const [at, item] of next.entries()) {
    const before = held.get(item.key)
    if (before?.type === item.type) next[at] = keepUnchanged(before, item)
  }
  return next.length === previous.length && next.every((item, at) => item === previous[at]) ? previous : next
}

function keepUnchanged(before: MessageRenderItem, item: MessageRenderItem): MessageRenderItem {
  // An input on its way has callers of its own that follow it; it is never taken over.
  if (item.type === 'pending_send') return item
  const parts = reuseParts(before, item)
  return sameMembers(before, parts) ? before : parts
}

/** The item, made of what the previous one was made of as far as that did not change. */
function reuseParts(before: MessageRenderItem, item: MessageRenderItem): MessageRenderItem {
  switch (item.type) {
    case 'message':
    case 'thinking':
      return { ...item, message: keepMessage((before as typeof item).message, item.message) }
    case 'tool_group':
    case 'tool_media':
      return { ...item, tools: keepTools((before as typeof item).tools, item.tools) }
    case 'agent_task': {
      const { toolCall } = before as typeof item
      return toolCall && item.toolCall ? { ...item, toolCall: keepMessage(toolCall, item.toolCall) } : item
    }
    case 'work_group': {
      const children = reconcileMobileMessageRenderItems((before as typeof item).children, item.children)
      return { ...item, children: children as MessageRenderItem[] }
    }
    case 'subagent_group': {
      const children = reconcileMobileMessageRenderItems((before as typeof item).childItems, item.childItems)
      return { ...item, childItems: children as MessageRenderItem[] }
    }
    default:
      return item
  }
}

function keepTools(before: NormalizedMessage[], tools: NormalizedMessage[]): NormalizedMessage[] {
  const held = new Map(before.map((tool) => [tool.key, tool]))
  const kept = tools.map((tool) => keepMessage(held.get(tool.key), tool))
  return kept.length === before.length && kept.every((tool, at) => tool === before[at]) ? before : kept
}

function keepMessage(before: NormalizedMessage | undefined, message: NormalizedMessage): NormalizedMessage {
  const names = Object.keys(message) as (keyof NormalizedMessage)[]
  if (!before || names.length !== Object.keys(before).length) return message
  const isSame = (name: keyof NormalizedMessage) =>
    name === 'source' ? isSameRow(before.source, message.source) : deepValueEqual(before[name], message[name])
  return names.every(isSame) ? before : message
}

/** A row says the same whether it was pushed or read, so nothing that was made of it changes either. */
function isSameRow(before: MessageRow, row: MessageRow): boolean {
  if (before === row) return true
  const { cacheReceipt: _, rowid: __, ...told } = before
  const { cacheReceipt: ___, rowid: ____, ...toldNow } = row
  return deepValueEqual(told, toldNow)
}

function sameMembers(a: MessageRenderItem, b: MessageRenderItem): boolean {
  const [before, after] = [a, b] as unknown as Record<string, unknown>[]
  const names = new Set([...Object.keys(before ?? {}), ...Object.keys(after ?? {})])
  return [...names].every((name) => {
    const values = [before?.[name], after?.[name]]
    if (values[0] === values[1]) return true
    if (name === 'deferred') return sameBinding(...(values as [HistoryWorkBinding?, HistoryWorkBinding?]))
    // What these hold was compared part by part already.
    if (['message', 'tools', 'toolCall', 'children', 'childItems'].includes(name)) return false
    return deepValueEqual(values[0], values[1])
  })
}

/** Its functions are made anew for every list and do the same. */
function sameBinding(a?: HistoryWorkBinding, b?: HistoryWorkBinding): boolean {
  if (!a || !b) return a === b
  const compared = [
    ...['owner', 'key', 'revision', 'expanded', 'loading', 'failed'],
    ...['previewComplete', 'awaitingDetails'],
  ] as const
  const [one, other] = [a, b] as unknown as Record<string, unknown>[]
  return compared.every((name) => one?.[name] === other?.[name])
}
