/*
 * Prepares the images inside the chosen messages and then draws the picture from the result.
 * Preparing starts in an effect after mounting, and until the hook reports a revision above 0
 * nothing is rendered. The rest of the order is passed on to the drawing unchanged.
 */
import { useEffect } from 'react'
import { useAuth } from '@/auth/auth-context'
import { readText } from '@/lib/read-record'
import { snapshotRichAnswerValues } from '../../conversation-view/rich-answer/interactions'
import { DrawnPicture } from '../../share-image/drawing/drawn-picture'
import { useConversationShareImages } from '../../share-image/pictures/use-conversation-share-images'
import type { ConversationShareMessage } from '../../share-image/records/share-message'
import type { PictureOrder } from '../../share-image/use-picture-share'
import { useSessionScreen } from '../session-screen-context'
import { useConversationFiles } from '../use-conversation-files'

const nothing = () => undefined

/** The picture of a task's messages, once the pictures within them have been fetched. */
export function SessionPicture({ messages, ...order }: PictureOrder<ConversationShareMessage>) {
  const { place, session } = useSessionScreen()
  const { deviceId, sessionId } = place
  const workdir = readText(session?.workingDir) ?? ''
  const { paths, onResolveRemoteMedia } = useConversationFiles({ deviceId, sessionId, workdir }, nothing)
  const { user } = useAuth()
  const images = useConversationShareImages(messages, onResolveRemoteMedia, {
    ...{ workdir, sessionId, remoteHostId: paths?.remoteHostId },
    // Until paths are known the origin is empty instead of the task's place.
    snapshotRichValues: ({ body, clientId }) =>
      snapshotRichAnswerValues(body, { userId: user?.id, origin: paths ? place : {}, messageKey: clientId }),
  })
  const { prepare, revision } = images
  useEffect(() => void prepare(), [prepare])
  // A new revision is a new key, so the picture is mounted afresh rather than updated: going from
  // 1 to 2 discards the first drawing.
  return revision > 0 ? <DrawnPicture key={revision} {...order} messages={images.messages} /> : null
}
