/*
 * Connects the group screen to the sharing of ticked messages: the bar in the composer's place,
 * the button that ticks all and the checkbox of a row. The ticks live in `shareSelectionStore` and
 * the busy state in the screen's `isSharing`, which is written from the picture's side and read by
 * all three.
 */
import { useMemo } from 'react'
import type { BotGroupMessage } from 'tamber-shared/bot-groups/chat-data'
import { useStore } from '@/lib/use-store'
import { ShareMessageCheckbox } from '@/sessions/share-image/selection/share-message-checkbox'
import { ShareSelectAllButton } from '@/sessions/share-image/selection/share-select-all-button'
import { shareSelectionStore } from '@/sessions/share-image/selection/share-selection'
import {
  useShareSelectionOfScreen,
  useShareSelectionRevision,
} from '@/sessions/share-image/selection/use-share-selection'
import { useGroup, useGroupChat, useGroupScreen } from '../group-screen/group-screen-context'
import { groupTimeline } from '../group-screen/timeline'
import { BotGroupTopicImageShare } from './bot-group-topic-image-share'
import { isTopicMessageShareable } from './topic-share-records'

/**
 * Both the ids that can be ticked and the button's ids come from here, so the two can't differ.
 */
function useShareableMessages(): readonly BotGroupMessage[] {
  const { place } = useGroupScreen()
  const data = useGroup((group) => group)
  return useMemo(
    () =>
      groupTimeline(data, [], place.threadRootId)
        .map(({ message }) => message)
        .filter(isTopicMessageShareable),
    [data, place.threadRootId],
  )
}

/** Stands in the composer's place while messages are ticked. */
export function TopicShare() {
  // If the ticks alone counted, `TickedMessages` would unmount too early, and the picture being
  // prepared inside it would be aborted.
  const { shareScope, isSharing } = useGroupScreen()
  const isTicking = useShareSelectionOfScreen(shareScope)
  const isBusy = useStore(isSharing)
  // The ticks go before the picture has been handed over.
  return isTicking || isBusy ? <TickedMessages /> : null
}

function TickedMessages() {
  const { shareScope, isSharing } = useGroupScreen()
  // Without a server no resolver is passed on, and attachments then appear by name.
  const server = useGroupChat((chat) => chat.server)
  const media = useGroupChat((chat) => chat.media)
  // Filtering this list keeps the order of the timeline, whatever the order of ticking.
  const all = useShareableMessages()
  useShareSelectionRevision()
  return (
    <BotGroupTopicImageShare
      allIds={all.map(({ id }) => id)}
      messages={all.filter(({ id }) => shareSelectionStore.isSelected(id))}
      onBusyChange={isSharing.set}
      resolveMedia={server ? media : undefined}
      selectionScope={shareScope}
    />
  )
}

/** Stands in the header while messages are ticked. */
export function SelectAllInTopic() {
  const { isSharing } = useGroupScreen()
  return <ShareSelectAllButton busy={useStore(isSharing)} shareableIds={useShareableMessages().map(({ id }) => id)} />
}

/**
 * Disabled while a picture is being made, since changed messages give that picture up.
 */
export function TopicMessageCheckbox({ messageId }: { messageId: string }) {
  const { isSharing } = useGroupScreen()
  return <ShareMessageCheckbox clientId={messageId} disabled={useStore(isSharing)} />
}
