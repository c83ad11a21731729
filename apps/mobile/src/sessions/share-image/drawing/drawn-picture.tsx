import { useCallback, useEffect, useRef, useState } from 'react'
import { useWindowDimensions } from 'react-native'
import { useTheme } from '@/theme/theme-provider'
import { useUserBubbleAppearance } from '@/theme/user-bubble/use-user-bubble-appearance'
import { buildConversationShareContentWidth } from '../layout/share-geometry'
import { PagePicture } from '../page/page-picture'
import type { ConversationShareMessage } from '../records/share-message'
import type { PictureOrder } from '../use-picture-share'
import { type ConversationShareHandle, ConversationShareSvg } from './conversation-share-svg'
import { conversationShareColors } from './share-colors'

type DrawnPictureProps = Omit<PictureOrder<ConversationShareMessage>, 'run'>

/** Draws one picture out of sight, in the colours and the width of this moment: a phone that is turned begins nothing anew. */
export function DrawnPicture({ messages, allShareableIds, onDrawn, onFailed }: DrawnPictureProps) {
  const { colors, mode } = useTheme()
  const ownBubble = useUserBubbleAppearance().colors
  const window = useWindowDimensions()
  const [look] = useState(() => ({
    colors: conversationShareColors(colors, mode, ownBubble),
    width: buildConversationShareContentWidth(window),
  }))
  // What a page can't show is drawn by measures of our own.
  const [isPage, setPage] = useState(true)
  const drawHere = useCallback(() => setPage(false), [])
  const drawing = useRef<ConversationShareHandle>(null)
  useEffect(() => {
    if (!isPage) drawing.current?.exportPng().then(onDrawn, onFailed)
  }, [isPage, onDrawn, onFailed])
  const content = { messages, allShareableIds, ...look }
  return isPage ? (
    <PagePicture {...content} onDrawn={onDrawn} onFailed={drawHere} />
  ) : (
    <ConversationShareSvg ref={drawing} {...content} />
  )
}
