import { withKeys } from '@/lib/with-keys'
import { openUrl } from '@/platform/links'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, monoFont } from '@/theme/tokens'
import { Text } from '@/ui/text'
import { type MobileMarkdownInline, mobileMarkdownInlineHasMark } from '../../rich-text/markdown-model'
import { parseSessionDeepLinkUrl } from '../../rich-text/session-links'

interface MarkdownInlinesProps {
  inlines: readonly MobileMarkdownInline[]
  onOpenSessionLink?: (url: string) => void
}

const isWebUrl = (url: string) => /^(https?|mailto):/i.test(url)

/** The words of a block with their emphasis, code and links. Stands inside a text. */
export function MarkdownInlines({ inlines, onOpenSessionLink }: MarkdownInlinesProps) {
  const styles = useThemedStyles(createStyles)
  return withKeys(inlines, ({ type }) => type).map(({ key, item: inline }) => {
    const isStruck = mobileMarkdownInlineHasMark(inline, 'strikethrough')
    const marks = [
      mobileMarkdownInlineHasMark(inline, 'strong') && styles.strong,
      mobileMarkdownInlineHasMark(inline, 'emphasis') && styles.emphasis,
      isStruck && styles.struck,
    ]
    if (inline.type === 'image') {
      return (
        <Text key={key} style={marks}>
          {inline.alt}
        </Text>
      )
    }
    if (inline.type === 'link') {
      const isSession = parseSessionDeepLinkUrl(inline.url) !== null
      const open = isSession ? onOpenSessionLink : isWebUrl(inline.url) ? openUrl : undefined
      return (
        <Text
          key={key}
          accessibilityRole={open ? 'link' : undefined}
          onPress={open ? () => void open(inline.url) : undefined}
          style={[marks, open && (isStruck ? styles.struckLink : styles.link)]}
        >
          {isSession ? `↳ ${inline.text}` : inline.text}
        </Text>
      )
    }
    const isPlain = inline.type === 'text' && !inline.marks?.length
    if (isPlain) return inline.text
    const isCode = inline.type === 'code' || inline.type === 'math'
    return (
      <Text key={key} style={[marks, isCode && styles.code]}>
        {inline.text}
      </Text>
    )
  })
}

const createStyles = (colors: Palette) =>
  ({
    strong: { fontWeight: fontWeight.semibold },
    emphasis: { fontStyle: 'italic' },
    struck: { textDecorationLine: 'line-through' },
    link: { color: colors.cta, textDecorationLine: 'underline' },
    struckLink: { color: colors.cta, textDecorationLine: 'underline line-through' },
    code: {
      fontFamily: monoFont,
      fontSize: 14,
      color: colors.chatInlineCodeText,
      backgroundColor: colors.surfaceChip,
      borderRadius: 4,
      paddingHorizontal: 4,
    },
  }) as const
