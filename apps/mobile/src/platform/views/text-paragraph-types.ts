import type { ReactNode } from 'react'
import type { StyleProp, TextStyle } from 'react-native'

export interface TextParagraphProps {
  children: ReactNode
  /** What stands before the first line, such as the point of a list; further lines start behind it. */
  marker?: ReactNode
  markerWidth?: number
  /** How many markers further in it stands. */
  depth?: number
  /** The space to the paragraph above; 0 when this is its other half. */
  gapBefore: number
  first: boolean
  style?: StyleProp<TextStyle>
  accessibilityRole?: 'header'
}
