/*
 * Sets the app's typeface on outer texts and leaves nested ones to inherit, using a context to
 * tell them apart.
 */
import { type ComponentProps, createContext, useContext } from 'react'
import { Text as PlatformText, StyleSheet } from 'react-native'
import { textFont } from '@/platform/screen/fonts'
import { MAX_FONT_SIZE_MULTIPLIER } from '@/platform/screen/text-size'

/**
 * False outside any text, so a text with no provider above it sets the typeface.
 */
const InsideText = createContext(false)

/** Every text on screen. A text inside a text keeps the typeface around it. */
export function Text({ children, style, ...props }: ComponentProps<typeof PlatformText>) {
  const inside = useContext(InsideText)
  // A lone string or number cannot hold another text, so it needs no provider.
  const isPlain = typeof children === 'string' || typeof children === 'number'
  return (
    <PlatformText
      maxFontSizeMultiplier={MAX_FONT_SIZE_MULTIPLIER}
      {...props}
      style={inside ? style : [styles.typeface, style]}
    >
      {inside || isPlain ? children : <InsideText value>{children}</InsideText>}
    </PlatformText>
  )
}

const styles = StyleSheet.create({ typeface: { fontFamily: textFont } })
