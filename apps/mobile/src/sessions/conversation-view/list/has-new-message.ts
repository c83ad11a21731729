import type { MessageRenderItem } from '../../conversation/items/render-items'

/** Inputs on their way are no news, and neither is the message that takes the place of one. */
export function hasNewMessage(before: readonly MessageRenderItem[], now: readonly MessageRenderItem[]): boolean {
  const isNews = (item: MessageRenderItem) => item.type !== 'pending_send' && !(item.type === 'drawn' && item.isAside)
  const last = now.findLast(isNews)?.key
  return before.length > 0 && last !== undefined && !before.some(({ key }) => key === last)
}
