import { useEffect, useRef, useState } from 'react'
import { useWindowDimensions } from 'react-native'
import { useTheme } from '@/theme/theme-provider'
import { useUserBubbleAppearance } from '@/theme/user-bubble/use-user-bubble-appearance'
import { buildConversationShareContentWidth } from '../layout/share-geometry'
import type { ConversationShareMessage } from '../records/share-message'
import type { PictureOrder } from '../use-picture-share'
import { type ConversationShareHandle, ConversationShareSvg } from './conversation-share-svg'
import { conversationShareColors } from './share-colors'

/** Draws one picture out of sight, in the colours and the width of this moment: a phone that is turned begins nothing anew. */
export function DrawnPicture({
  messages,
  allShareableIds,
  onDrawn,
  onFailed,
}: Omit<PictureOrder<ConversationShareMessage>, 'run'>) {
  const { colors, mode } = useTheme()
  const ownBubble = useUserBubbleAppearance().colors
  const window = useWindowDimensions()
  const [look] = useState(() => ({
    colors: conversationShareColors(colors, mode, ownBubble),
    width: buildConversationShareContentWidth(window),
  }))
  const drawing = useRef<ConversationShareHandle>(null)
  useEffect(() => void drawing.current?.exportPng().then(onDrawn, onFailed), [onDrawn, onFailed])
  return <ConversationShareSvg ref={drawing} {...{ messages, allShareableIds }} {...look} />
}
