/*
 * Derives the width of a shared picture's content from the screen size, through the layout the
 * conversation view uses, and holds the measures around it.
 */
import { spacing } from '@/theme/tokens'
import { buildMobileReadableViewportLayout } from '../../conversation-view/view-layouts'

export const CONVERSATION_SHARE_PADDING_X = spacing.lg
export const CONVERSATION_SHARE_PADDING_Y = spacing.xl
export const CONVERSATION_SHARE_HAIRLINE = 0.5
export const CONVERSATION_SHARE_MIN_WIDTH = 280

/** The picture has the proportions in which the conversation is read. */
export function buildConversationShareContentWidth({ width, height }: { width: number; height: number }): number {
  const { contentWidth } = buildMobileReadableViewportLayout({ screenWidth: width, screenHeight: height })
  // A content width of 250.4 gives 280, one of 361.6 gives 362.
  return Math.max(CONVERSATION_SHARE_MIN_WIDTH, Math.round(contentWidth))
}
