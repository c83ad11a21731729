/*
 * Wraps the platform's text field with the app's typeface, caret colour and limit on font scaling.
 */
import type { ComponentProps } from 'react'
import { TextInput as PlatformTextInput } from 'react-native'
import { textFont } from '@/platform/screen/fonts'
import { MAX_FONT_SIZE_MULTIPLIER } from '@/platform/screen/text-size'
import { textFieldStyle } from '@/platform/views/text-field-style'
import { useTheme } from '@/theme/theme-provider'

/** Every text field. Its frame, where it has one, shows the focus. */
export function TextInput({ style, ...props }: ComponentProps<typeof PlatformTextInput>) {
  const { colors } = useTheme()
  // `style` is taken out of the props so that spreading them cannot drop the base styles; in the
  // list the caller's style comes last and wins. The other defaults can be replaced by props.
  return (
    <PlatformTextInput
      cursorColor={colors.inputCaret}
      selectionColor={colors.inputCaret}
      maxFontSizeMultiplier={MAX_FONT_SIZE_MULTIPLIER}
      {...props}
      style={[{ fontFamily: textFont }, textFieldStyle(colors.inputCaret, props.multiline), style]}
    />
  )
}
