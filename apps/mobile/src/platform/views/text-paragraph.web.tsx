import { type CSSProperties, createElement } from 'react'
import { Text, type TextStyle } from 'react-native'
import type { TextParagraphProps } from './text-paragraph-types'

/** Above it stand the name of the task and who speaks. */
const BELOW_THE_SPEAKER = { 'aria-level': 3 }

/** A box of its own within the text. Arabic and English stand side by side, each read its own way from its own side. */
export function TextParagraph(props: TextParagraphProps) {
  const { children, marker, markerWidth = 0, depth = 0, gapBefore, first, style, accessibilityRole } = props
  const point = { display: 'inline-block', minWidth: markerWidth, textIndent: 0 } as unknown as TextStyle
  const box: CSSProperties = {
    display: 'block',
    // Also between the lines of one paragraph; a heading has only one.
    ...(!accessibilityRole && { unicodeBidi: 'plaintext' }),
    marginTop: first ? 0 : gapBefore,
    marginInlineStart: depth * markerWidth,
    ...(marker !== undefined && { paddingInlineStart: markerWidth, textIndent: -markerWidth }),
  }
  return createElement(
    'span',
    { dir: 'auto', style: box },
    <Text accessibilityRole={accessibilityRole} {...(accessibilityRole && BELOW_THE_SPEAKER)} style={style}>
      {marker === undefined ? null : <Text style={point}>{marker}</Text>}
      {children}
    </Text>,
  )
}
