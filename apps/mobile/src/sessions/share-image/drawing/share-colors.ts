import type { Palette, ThemeMode } from '@/theme/palettes'
import type { UserBubbleColors } from '@/theme/user-bubble/user-bubble-colors'
import { pageSyntaxColors } from '../../rich-text/pages/page-colors'
import type { ConversationShareColors } from '../layout/shapes'

/** The colours in which the conversation is read. */
export const conversationShareColors = (
  colors: Palette,
  mode: ThemeMode,
  ownBubble: UserBubbleColors | null,
): ConversationShareColors => ({
  background: colors.surface,
  ownUserBubble: ownBubble ?? { background: colors.ownUserBubble, border: colors.border },
  border: colors.border,
  codeSurface: colors.chatCodeSurface,
  inlineCode: colors.chatInlineCodeText,
  surfaceChip: colors.surfaceChip,
  surfaceElevated: colors.surfaceElevated,
  textPrimary: colors.textPrimary,
  textSecondary: colors.textSecondary,
  textTertiary: colors.textTertiary,
  success: colors.statusDone,
  warning: colors.warningFg,
  danger: colors.statusError,
  dark: mode === 'dark',
  syntax: pageSyntaxColors(colors),
})
