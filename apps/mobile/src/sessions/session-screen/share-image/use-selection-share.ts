import { useEffect, useRef, useState } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { createDeferred } from '@/lib/deferred'
import { log } from '@/lib/log'
import { showAlert } from '@/platform/device/alerts'
import { clientIdOf } from '../../conversation-view/list/item-client-ids'
import {
  cleanupConversationSharePngTemps,
  deleteConversationSharePngTemp,
  shareConversationPng,
  writeConversationSharePngTemp,
} from '../../share-image/png-files'
import { collectConversationShareMessages, collectShareableIds } from '../../share-image/records/collect-share-messages'
import type { ConversationShareMessage } from '../../share-image/records/share-message'
import { shareSelectionStore } from '../../share-image/selection/share-selection'
import type { SessionScreenState } from '../session-screen-context'

/** What happens within a block of work has no buttons of its own, so that it can't be ticked either. */
export const isGroupShared = (): boolean => false

/** A picture that shall be drawn. */
export interface PictureOrder {
  run: number
  messages: ConversationShareMessage[]
  allShareableIds: string[]
  onDrawn(png: string): void
  onFailed(error: unknown): void
}

/** Turns the ticked messages into a picture and hands it to the share sheet. Whoever leaves the task ends that. */
export function useSelectionShare({ place, conversation, isSharing }: SessionScreenState) {
  const { t } = useTranslation()
  const { sessionId } = place
  const [order, setOrder] = useState<PictureOrder | null>(null)
  const latestRun = useRef(0)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another task ends what was begun for this one
  useEffect(
    () => () => {
      latestRun.current += 1
      isSharing.set(false)
      setOrder(null)
    },
    [sessionId, isSharing],
  )

  function draw(run: number): Promise<string> {
    const items = conversation.get()?.items ?? []
    const ticked = items.filter(
      (item) => item.type === 'message' && shareSelectionStore.isSelected(clientIdOf(item.message)),
    )
    const messages = collectConversationShareMessages(ticked, isGroupShared, (message) => !message.sharedAuthorName)
    if (messages.length === 0) throw new Error('The ticked messages are gone')
    const drawn = createDeferred<string>()
    const allShareableIds = collectShareableIds(items, isGroupShared)
    setOrder({ run, messages, allShareableIds, onDrawn: drawn.resolve, onFailed: drawn.reject })
    return drawn.promise
  }

  async function share(): Promise<void> {
    if (isSharing.get() || !shareSelectionStore.isActive(sessionId) || shareSelectionStore.count() === 0) return
    latestRun.current += 1
    const run = latestRun.current
    const isShareOperationActive = () => latestRun.current === run
    let path: string | null = null
    let restoreSelection: (() => boolean) | null = null
    let isShared = false
    isSharing.set(true)
    try {
      await cleanupConversationSharePngTemps()
      if (!isShareOperationActive()) return
      const png = await draw(run)
      if (!isShareOperationActive()) return
      path = await writeConversationSharePngTemp(png)
      if (!isShareOperationActive()) return
      if (!path) throw new Error('The picture could not be written')
      restoreSelection = shareSelectionStore.exitForShare()
      await shareConversationPng(path, t('session.shareImage.title'))
      isShared = true
    } catch (error) {
      // Somebody who has left, or ticks other messages by now, is not called back.
      if (!isShareOperationActive() || (restoreSelection && !restoreSelection())) return
      const reason = error instanceof Error ? error.message : String(error)
      log('warn', 'files', '[conversation-share] failed to generate or open share image', { reason })
      showAlert({ title: t('session.screen.shareFailedTitle'), message: t('session.screen.shareImageFailed') })
    } finally {
      if (path && !isShared) void deleteConversationSharePngTemp(path)
      if (isShareOperationActive()) {
        isSharing.set(false)
        setOrder(null)
      }
    }
  }
  return { order, share }
}
