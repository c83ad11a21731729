import { Text, type TextStyle } from 'react-native'
import type { TextParagraphProps } from './text-paragraph-types'

/** Paragraphs in Arabic and English stand side by side, each read its own way. */
const eachItsOwnDirection = { dir: 'auto' } as object

/** A box of its own within the text. */
export function TextParagraph(props: TextParagraphProps) {
  const { children, marker, markerWidth = 0, gapBefore, first, style, accessibilityRole } = props
  const box = {
    display: 'block',
    marginTop: first ? 0 : gapBefore,
    ...(marker !== undefined && { paddingLeft: markerWidth, textIndent: -markerWidth }),
  } as unknown as TextStyle
  const point = { display: 'inline-block', minWidth: markerWidth, textIndent: 0 } as unknown as TextStyle
  return (
    <Text {...eachItsOwnDirection} accessibilityRole={accessibilityRole} style={[style, box]}>
      {marker === undefined ? null : <Text style={point}>{marker}</Text>}
      {children}
    </Text>
  )
}
