import { isOwnUserBubble } from '../../conversation/items/mobile-render-items'
import type { MessageRenderItem } from '../../conversation/items/render-items'
import { clientIdOf } from '../../conversation-view/list/item-client-ids'
import { collectConversationShareMessages, collectShareableIds } from '../../share-image/records/collect-share-messages'
import { shareSelectionStore } from '../../share-image/selection/share-selection'

/** What happens within a block of work has no buttons of its own, so that it can't be ticked either. */
export const isGroupShared = (): boolean => false

/** What goes into the picture, and all that could have. */
export function tickedMessages(items: readonly MessageRenderItem[], viewer: Parameters<typeof isOwnUserBubble>[1]) {
  const ticked = items.filter(
    (item) => item.type === 'message' && shareSelectionStore.isSelected(clientIdOf(item.message)),
  )
  return {
    messages: collectConversationShareMessages(ticked, isGroupShared, (message) => isOwnUserBubble(message, viewer)),
    allShareableIds: collectShareableIds(items, isGroupShared),
  }
}
