import { Text } from 'react-native'
import type { TextParagraphProps } from './text-paragraph-types'

/** A paragraph within one long text, which can be selected across all of them. The system knows no boxes in a text. */
export function TextParagraph({ children, marker, gapBefore, first, style, accessibilityRole }: TextParagraphProps) {
  return (
    <>
      {first || gapBefore === 0 ? null : <Text style={{ lineHeight: gapBefore }}>{'\n\n'}</Text>}
      {marker}
      <Text accessibilityRole={accessibilityRole} style={style}>
        {children}
      </Text>
    </>
  )
}
