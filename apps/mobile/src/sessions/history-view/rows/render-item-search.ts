/*
 * Searches the items that are drawn, going down into subagent groups by recursion. A hit from
 * inside a group carries the key of the outermost group as itemKey, while its sourceKey still
 * names the inner source.
 */
import {
  findMessageSearchHits,
  findTextSearchHit,
  type MessageSearchHit,
} from '../../conversation/items/message-search'
import type { MessageRenderItem, SubagentGroupItem } from '../../conversation/items/render-items'

/** The rows of a conversation that hold the query, subagents' work included; at most one hit for each. */
export function findMobileMessageSearchHits(items: readonly MessageRenderItem[], query: string): MessageSearchHit[] {
  // The trim only serves this check; the finders get the query as typed.
  if (!query.trim()) return []
  return items.flatMap((item) => {
    if (item.type === 'fork_origin' || item.type === 'pending_send') return []
    if (item.type === 'subagent_group') return searchSubagent(item, query) ?? []
    return findMessageSearchHits([item], query).slice(0, 1)
  })
}

function searchSubagent({ key, childItems, header, summary }: SubagentGroupItem, query: string) {
  // What the subagent did wins over its summary, and the summary over its description; later
  // matches in the group are dropped.
  const [hit] = findMobileMessageSearchHits(childItems, query)
  if (hit) return { ...hit, itemKey: key }
  const words = { itemKey: key, sourceKey: key, label: header.subagentType ?? 'subagent' }
  return (
    findTextSearchHit({ ...words, text: summary ?? '' }, query) ??
    findTextSearchHit({ ...words, text: header.description ?? '' }, query)
  )
}
