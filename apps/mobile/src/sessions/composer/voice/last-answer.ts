import { truncateRefinementReply } from '@/voice/refinement/refinement-text'
import type { MessageRenderItem } from '../../conversation/items/render-items'

/** What the agent said last, as far as it is finished: whoever dictates now is answering it. */
export function findLastAssistantMessageText(items: readonly MessageRenderItem[]): string {
  for (const item of items.toReversed()) {
    const text =
      item.type === 'message' && item.message.kind === 'assistant' && !item.message.isStreaming
        ? truncateRefinementReply(item.message.body)
        : item.type === 'work_group'
          ? findLastAssistantMessageText(item.children)
          : item.type === 'subagent_group'
            ? findLastAssistantMessageText(item.childItems)
            : ''
    if (text) return text
  }
  return ''
}
