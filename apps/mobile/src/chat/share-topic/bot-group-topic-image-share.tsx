import { useEffect, useState } from 'react'
import type { BotGroupMessage } from 'tamber-shared/bot-groups/chat-data'
import { createStore } from '@/lib/store'
import { useStore } from '@/lib/use-store'
import { shareSelectionStore } from '@/sessions/share-image/selection/share-selection'
import { ShareSelectionBar } from '@/sessions/share-image/selection/share-selection-bar'
import { useShareSelectionActive } from '@/sessions/share-image/selection/use-share-selection'
import { usePictureShare } from '@/sessions/share-image/use-picture-share'
import type { ResolveServerMedia } from '../attachments/server-media'
import { TopicPicture } from './topic-picture'

interface TopicShareProps {
  /** Those that are ticked, in the order of the talk. */
  messages: readonly BotGroupMessage[]
  /** All that can be ticked. */
  allIds: string[]
  resolveMedia?: ResolveServerMedia
  selectionScope: string
  onBusyChange(busy: boolean): void
}

/** Makes a picture of the ticked messages of a group. */
export function BotGroupTopicImageShare(props: TopicShareProps) {
  const { messages, allIds, resolveMedia, selectionScope, onBusyChange } = props
  const [isSharing] = useState(() => createStore(false))
  const busy = useStore(isSharing)
  const isActive = useShareSelectionActive(selectionScope)
  const { order, share, giveUp } = usePictureShare({
    ...{ scope: selectionScope, isSharing },
    collect: () => ({ messages, allShareableIds: allIds }),
  })
  const said = JSON.stringify(messages)
  // biome-ignore lint/correctness/useExhaustiveDependencies: a picture of other words than those that stand there is given up
  useEffect(() => giveUp, [said, isActive, giveUp])
  useEffect(() => onBusyChange(busy), [busy, onBusyChange])
  return (
    <>
      {isActive ? (
        <ShareSelectionBar
          busy={busy}
          count={messages.length}
          onCancel={() => {
            giveUp()
            shareSelectionStore.exit()
          }}
          onShare={() => void share()}
        />
      ) : null}
      {order ? <TopicPicture key={order.run} {...{ order, resolveMedia }} /> : null}
    </>
  )
}
