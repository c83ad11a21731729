/*
 * Wraps the platform's text field with the theme's caret colour and a cap on font scaling; props
 * are spread last, so a caller's own values win.
 */
import type { ComponentProps } from 'react'
import { TextInput as PlatformTextInput } from 'react-native'
import { useTheme } from '@/theme/theme-provider'
import { MAX_FONT_SIZE_MULTIPLIER } from './text'

export function TextInput(props: ComponentProps<typeof PlatformTextInput>) {
  const { colors } = useTheme()
  return (
    <PlatformTextInput
      cursorColor={colors.inputCaret}
      selectionColor={colors.inputCaret}
      maxFontSizeMultiplier={MAX_FONT_SIZE_MULTIPLIER}
      {...props}
    />
  )
}
