import { useEffect, useMemo } from 'react'
import { useStore } from '@/lib/use-store'
import type { Palette, ThemeMode } from '../palettes'
import { useTheme } from '../theme-provider'
import { resolveUserBubbleColors, type UserBubbleColors, type UserBubblePreference } from './user-bubble-colors'
import { readUserBubblePreference, saveUserBubblePreference, userBubblePreference } from './user-bubble-preference'

type TextColors = Pick<Palette, 'textPrimary' | 'textSecondary' | 'textTertiary' | 'chatInlineCodeText'>

/** Null for the theme's own colours. */
export function resolveMobileUserBubbleColors(
  preference: UserBubblePreference,
  mode: ThemeMode,
  { textPrimary, textSecondary, textTertiary, chatInlineCodeText }: TextColors,
): UserBubbleColors | null {
  return resolveUserBubbleColors(preference, mode, [textPrimary, textSecondary, textTertiary, chatInlineCodeText])
}

/** The colour of the user's own messages, and the way to change it. */
export function useUserBubbleAppearance() {
  const preference = useStore(userBubblePreference)
  const { mode, colors: theme } = useTheme()
  useEffect(() => void readUserBubblePreference(), [])
  const colors = useMemo(() => resolveMobileUserBubbleColors(preference, mode, theme), [preference, mode, theme])
  return { preference, setPreference: saveUserBubblePreference, mode, colors }
}

/** What a bubble of the user's own adds to its style. */
export function useUserBubbleTint() {
  const { colors } = useUserBubbleAppearance()
  return useMemo(() => colors && { backgroundColor: colors.background, borderColor: colors.border }, [colors])
}
