/*
 * Splits a thought into runs and gives the strong and code ones a style of their own.
 */
import { useMemo } from 'react'
import { withKeys } from '@/lib/with-keys'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, monoFont } from '@/theme/tokens'
import { Text } from '@/ui/text/text'
import { tokenizeThinkingText } from '../../rich-text/markdown/thinking-text'

/** What an agent thought, with its emphasis and code set apart. */
export function ThinkingInlineText({ content }: { content: string }) {
  const styles = useThemedStyles(createStyles)
  const runs = useMemo(() => withKeys(tokenizeThinkingText(content), ({ kind }) => kind), [content])
  // Plain runs are returned as bare strings and take on the surrounding style. React Native
  // accepts strings only inside a text element, so this must be rendered within one.
  return runs.map(({ key, item: { kind, value } }) =>
    kind === 'text' ? (
      value
    ) : (
      <Text key={key} style={kind === 'strong' ? styles.strong : styles.code}>
        {value}
      </Text>
    ),
  )
}

const createStyles = (colors: Palette) =>
  ({
    strong: { fontWeight: fontWeight.semibold },
    code: { fontFamily: monoFont, fontStyle: 'normal', color: colors.chatInlineCodeText },
  }) as const
