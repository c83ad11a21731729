import { useEffect, useRef, useState } from 'react'
import { useWindowDimensions } from 'react-native'
import { useAuth } from '@/auth/auth-context'
import { readText } from '@/lib/read-record'
import { useTheme } from '@/theme/theme-provider'
import { useUserBubbleAppearance } from '@/theme/user-bubble/use-user-bubble-appearance'
import { snapshotRichAnswerValues } from '../../conversation-view/rich-answer/interactions'
import { type ConversationShareHandle, ConversationShareSvg } from '../../share-image/drawing/conversation-share-svg'
import { conversationShareColors } from '../../share-image/drawing/share-colors'
import { buildConversationShareContentWidth } from '../../share-image/layout/share-geometry'
import { useConversationShareImages } from '../../share-image/pictures/use-conversation-share-images'
import { useSessionScreen } from '../session-screen-context'
import { useConversationFiles } from '../use-conversation-files'
import type { PictureOrder } from './use-selection-share'

const nothing = () => undefined

/** Draws one picture out of sight, once the pictures within it have been fetched. */
export function SessionPicture({ messages, allShareableIds, onDrawn, onFailed }: PictureOrder) {
  const { place, session } = useSessionScreen()
  const { deviceId, sessionId } = place
  const workdir = readText(session?.workingDir) ?? ''
  const { paths, onResolveRemoteMedia } = useConversationFiles({ deviceId, sessionId, workdir }, nothing)
  const { user } = useAuth()
  const { colors, mode } = useTheme()
  const ownBubble = useUserBubbleAppearance().colors
  const window = useWindowDimensions()
  // As it was when "Share" was pressed: a phone that is turned must not begin anew.
  const [look] = useState(() => ({
    colors: conversationShareColors(colors, mode, ownBubble),
    width: buildConversationShareContentWidth(window),
  }))
  const images = useConversationShareImages(messages, onResolveRemoteMedia, {
    ...{ workdir, sessionId, remoteHostId: paths?.remoteHostId },
    snapshotRichValues: ({ body, clientId }) =>
      snapshotRichAnswerValues(body, { userId: user?.id, origin: paths ? place : {}, messageKey: clientId }),
  })
  const { prepare, revision } = images
  const drawing = useRef<ConversationShareHandle>(null)
  useEffect(() => void prepare(), [prepare])
  useEffect(() => {
    if (revision > 0) drawing.current?.exportPng().then(onDrawn, onFailed)
  }, [revision, onDrawn, onFailed])
  if (revision === 0) return null
  return (
    <ConversationShareSvg
      key={revision}
      ref={drawing}
      messages={images.messages}
      allShareableIds={allShareableIds}
      {...look}
    />
  )
}
