/*
 * Fetches the images within an order's messages and draws the picture once they are there. The
 * messages become records first, then the images of those records are prepared, and until that is
 * done nothing is rendered. One abort signal runs through all steps, so an unmounted picture
 * neither sets state nor reports a failure.
 */
import { useEffect, useState } from 'react'
import type { BotGroupAttachment, BotGroupMessage } from 'tamber-shared/bot-groups/chat-data'
import { DrawnPicture } from '@/sessions/share-image/drawing/drawn-picture'
import { startImagePreparation } from '@/sessions/share-image/pictures/image-preparation'
import { readShareImage, SHARE_IMAGE_MAX_BYTES } from '@/sessions/share-image/pictures/load-share-image'
import type { ConversationShareMessage } from '@/sessions/share-image/records/share-message'
import type { PictureOrder } from '@/sessions/share-image/use-picture-share'
import type { ResolveServerMedia } from '../attachments/server-media'
import { topicShareRecords } from './topic-share-records'

interface TopicPictureProps {
  order: PictureOrder<BotGroupMessage>
  resolveMedia?: ResolveServerMedia
}

/** The picture of a group's messages, once the pictures within them have been fetched. */
export function TopicPicture({ order, resolveMedia }: TopicPictureProps) {
  const [prepared, setPrepared] = useState<ConversationShareMessage[] | null>(null)
  // What was ticked when "Share" was pressed; the next picture is another component.
  const [given] = useState({ order, resolveMedia })
  useEffect(() => {
    const work = new AbortController()
    const { signal } = work
    const prepare = async () => {
      const records = await topicShareRecords(given.order.messages, given.resolveMedia, signal)
      // Preparation knows an image by its address alone; the map gives back the attachment with
      // its type and size.
      const load = (url: string) => loadPicture(records.pictures.get(url), signal)
      const images = startImagePreparation(records.messages, load, {})
      signal.addEventListener('abort', images.cancel)
      const loaded = await images.result
      if (!signal.aborted) setPrepared(loaded)
    }
    prepare().catch((error) => {
      if (!signal.aborted) given.order.onFailed(error)
    })
    // Aborting also makes the rejection that may follow go unreported above.
    return () => work.abort()
  }, [given])
  return prepared && <DrawnPicture {...given.order} messages={prepared} />
}

async function loadPicture(attachment: BotGroupAttachment | undefined, signal: AbortSignal) {
  // The size is checked before anything is read. An attachment of exactly the maximum still loads;
  // an unknown address gives null.
  if (!attachment?.url || attachment.size > SHARE_IMAGE_MAX_BYTES) return null
  return readShareImage(attachment.url, attachment.mimeType, signal)
}
