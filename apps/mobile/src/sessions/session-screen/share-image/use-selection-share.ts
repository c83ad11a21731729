import { clientIdOf } from '../../conversation-view/list/item-client-ids'
import { collectConversationShareMessages, collectShareableIds } from '../../share-image/records/collect-share-messages'
import { shareSelectionStore } from '../../share-image/selection/share-selection'
import { usePictureShare } from '../../share-image/use-picture-share'
import type { SessionScreenState } from '../session-screen-context'

/** What happens within a block of work has no buttons of its own, so that it can't be ticked either. */
export const isGroupShared = (): boolean => false

/** Makes a picture of the ticked messages of a task. */
export const useSelectionShare = ({ place, conversation, isSharing }: SessionScreenState) =>
  usePictureShare({
    scope: place.sessionId,
    isSharing,
    collect() {
      const items = conversation.get()?.items ?? []
      const ticked = items.filter(
        (item) => item.type === 'message' && shareSelectionStore.isSelected(clientIdOf(item.message)),
      )
      return {
        messages: collectConversationShareMessages(ticked, isGroupShared, (message) => !message.sharedAuthorName),
        allShareableIds: collectShareableIds(items, isGroupShared),
      }
    },
  })
