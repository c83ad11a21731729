import type { MessageRenderItem } from '../../conversation/items/render-items'

/** Inputs on their way are no news, and neither is the message that takes the place of one. */
export function hasNewMessage(before: readonly MessageRenderItem[], now: readonly MessageRenderItem[]): boolean {
  const last = now.findLast(({ type }) => type !== 'pending_send')?.key
  return before.length > 0 && last !== undefined && !before.some(({ key }) => key === last)
}
