/*
 * Cuts code into coloured tokens and draws them in stretches of fixed size. The last result is
 * kept in a ref and given to the tokenizer as a start for the next one, so growing code need not
 * begin anew. Stretches whose tokens are still the same objects are skipped, which works only as
 * far as the tokenizer hands old tokens on.
 */
import { memo, useRef } from 'react'
import { withKeys } from '@/lib/with-keys'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { Text } from '@/ui/text/text'
import { type CodeToken, type TokenizedCode, tokenizeCode } from '../../rich-text/markdown/code-tokens'
import { sameElementRefs } from '../../store/record-equality'

/**
 * Thirty tokens make stretches of 12, 12 and 6; tokens added at the end leave the full ones before
 * them as they were.
 */
const STRETCH_TOKENS = 12

/** Code with its parts in colour, in stretches: while it is written, only the last of them is drawn again. */
export function HighlightedCodeText({ text, language }: { text: string; language?: string }) {
  const last = useRef<(TokenizedCode & { language?: string }) | null>(null)
  if (last.current?.text !== text || last.current.language !== language) {
    // Tokens of another language are no use as a start, so a change of language tokenizes from
    // nothing.
    const shorter = last.current?.language === language ? last.current : null
    last.current = { text, language, tokens: tokenizeCode(text, language, shorter) }
  }
  const { tokens } = last.current
  const count = Math.ceil(tokens.length / STRETCH_TOKENS)
  const stretches = Array.from({ length: count }, (_, at) =>
    tokens.slice(at * STRETCH_TOKENS, (at + 1) * STRETCH_TOKENS),
  )
  return withKeys(stretches, () => 'stretch').map(({ key, item }) => <CodeStretch key={key} tokens={item} />)
}

/**
 * Slicing makes a new array on each render, so memo's own comparison would never match; the
 * elements are compared instead.
 */
const CodeStretch = memo(
  function CodeStretch({ tokens }: { tokens: readonly CodeToken[] }) {
    const styles = useThemedStyles(createStyles)
    // Plain parts are bare strings and take the colour of the text around them.
    return withKeys(tokens, ({ kind }) => kind).map(({ key, item: { kind, text: part } }) =>
      kind === 'plain' ? (
        part
      ) : (
        <Text key={key} style={styles[kind]}>
          {part}
        </Text>
      ),
    )
  },
  (before, after) => sameElementRefs(before.tokens, after.tokens),
)

const createStyles = (colors: Palette) =>
  ({
    keyword: { color: colors.syntaxKeyword },
    string: { color: colors.syntaxString },
    comment: { color: colors.syntaxComment },
    number: { color: colors.syntaxNumber },
    function: { color: colors.syntaxFunction },
    property: { color: colors.syntaxProperty },
  }) as const
