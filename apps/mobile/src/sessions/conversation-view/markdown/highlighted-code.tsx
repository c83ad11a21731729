import { useMemo } from 'react'
import { withKeys } from '@/lib/with-keys'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { Text } from '@/ui/text'
import { tokenizeCode } from '../../rich-text/code-tokens'

/** Code with its parts in colour. */
export function HighlightedCodeText({ text, language }: { text: string; language?: string }) {
  const styles = useThemedStyles(createStyles)
  const tokens = useMemo(() => withKeys(tokenizeCode(text, language), ({ kind }) => kind), [text, language])
  return tokens.map(({ key, item: { kind, text: part } }) =>
    kind === 'plain' ? (
      part
    ) : (
      <Text key={key} style={styles[kind]}>
        {part}
      </Text>
    ),
  )
}

const createStyles = (colors: Palette) =>
  ({
    keyword: { color: colors.syntaxKeyword },
    string: { color: colors.syntaxString },
    comment: { color: colors.syntaxComment },
    number: { color: colors.syntaxNumber },
    function: { color: colors.syntaxFunction },
    property: { color: colors.syntaxProperty },
  }) as const
