import { Text } from 'react-native'
import type { TextParagraphProps } from './text-paragraph-types'

const EM_SPACE = '\u2003'

/** A paragraph within one long text, which can be selected across all of them. The system knows no boxes in a text. */
export function TextParagraph(props: TextParagraphProps) {
  const { children, marker, depth = 0, gapBefore, first, style, accessibilityRole } = props
  return (
    <>
      {first || gapBefore === 0 ? null : <Text style={{ lineHeight: gapBefore }}>{'\n\n'}</Text>}
      {EM_SPACE.repeat(depth)}
      {marker}
      <Text accessibilityRole={accessibilityRole} style={style}>
        {children}
      </Text>
    </>
  )
}
