import type { ComponentProps } from 'react'
import { Text as PlatformText } from 'react-native'

/** Text follows the system's size up to here; layouts are made to hold it. */
export const MAX_FONT_SIZE_MULTIPLIER = 1.2

/** Every text on screen. */
export function Text(props: ComponentProps<typeof PlatformText>) {
  return <PlatformText maxFontSizeMultiplier={MAX_FONT_SIZE_MULTIPLIER} {...props} />
}
