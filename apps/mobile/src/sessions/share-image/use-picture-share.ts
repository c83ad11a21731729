import { useEffect, useRef, useState } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { sleep } from '@/lib/clock'
import { createDeferred } from '@/lib/deferred'
import { log } from '@/lib/log'
import type { Store } from '@/lib/store'
import { useSteadyCallback } from '@/lib/use-steady-callback'
import { showAlert } from '@/platform/device/alerts'
import {
  cleanupConversationSharePngTemps,
  deleteConversationSharePngTemp,
  shareConversationPng,
  writeConversationSharePngTemp,
} from './png-files'
import { shareSelectionStore } from './selection/share-selection'

/** A picture that shall be drawn. */
export interface PictureOrder<Message> {
  run: number
  messages: readonly Message[]
  allShareableIds: string[]
  onDrawn(png: string): void
  onFailed(error: unknown): void
}

interface PictureShareOptions<Message> {
  /** The conversation whose messages are ticked. */
  scope: string
  isSharing: Store<boolean>
  /** What is ticked now. */
  collect(): Pick<PictureOrder<Message>, 'messages' | 'allShareableIds'>
}

/** Turns the ticked messages into a picture and hands it to the share sheet. Whoever leaves the conversation ends that. */
export function usePictureShare<Message>({ scope, isSharing, collect }: PictureShareOptions<Message>) {
  const { t } = useTranslation()
  const [order, setOrder] = useState<PictureOrder<Message> | null>(null)
  const latestRun = useRef(0)
  const isHandedOver = useRef(false)
  const end = useSteadyCallback(() => {
    latestRun.current += 1
    isHandedOver.current = false
    isSharing.set(false)
    setOrder(null)
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: another conversation ends what was begun for this one
  useEffect(() => end, [scope, end])

  function draw(run: number): Promise<string> {
    const ticked = collect()
    if (ticked.messages.length === 0) throw new Error('The ticked messages are gone')
    const drawn = createDeferred<string>()
    setOrder({ run, ...ticked, onDrawn: drawn.resolve, onFailed: drawn.reject })
    return drawn.promise
  }

  async function share(): Promise<void> {
    if (isSharing.get() || !shareSelectionStore.isActive(scope) || shareSelectionStore.count() === 0) return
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
      isHandedOver.current = true
      restoreSelection = shareSelectionStore.exitForShare()
      await shareConversationPng(path, t('session.shareImage.title'))
      isShared = true
    } catch (error) {
      // Somebody who has left, or ticks other messages by now, is not called back.
      if (!isShareOperationActive() || (restoreSelection && !restoreSelection())) return
      const reason = error instanceof Error ? error.message : String(error)
      log('warn', 'files', '[conversation-share] failed to generate or open share image', { reason })
      // Once the selection stands there again: the alert lies above it, and Back closes the alert first.
      await sleep(0)
      showAlert({ title: t('session.screen.shareFailedTitle'), message: t('session.screen.shareImageFailed') })
    } finally {
      if (path && !isShared) void deleteConversationSharePngTemp(path)
      if (isShareOperationActive()) end()
    }
  }
  /** Other messages are ticked, or they say something else: the picture is made anew when it is asked for again. */
  const giveUp = useSteadyCallback(() => {
    if (isSharing.get() && !isHandedOver.current) end()
  })
  return { order, share, giveUp }
}
