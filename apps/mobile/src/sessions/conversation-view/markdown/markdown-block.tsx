/*
 * Chooses how one parsed Markdown block is drawn, by its type. Code goes to the code frame and
 * tables to their own component; list items, headings, quotes and other text are built here around
 * the inline renderer. Sizes come from the layout, colours from the theme. Since the component is
 * memoized by reference, the block, layout and link handler must keep their identity for a render
 * to be skipped.
 */
import { memo } from 'react'
import { View } from 'react-native'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, spacing, textStyles } from '@/theme/tokens'
import { Text } from '@/ui/text'
import type { MessageContentLayout } from '../../message-content-layout'
import type { MobileMarkdownBlock, MobileMarkdownListItem } from '../../rich-text/markdown-model'
import { CodeBlock } from './code-block'
import { MarkdownInlines } from './markdown-inlines'
import { MarkdownTable } from './markdown-table'

export interface MarkdownBlockProps {
  block: MobileMarkdownBlock
  layout: MessageContentLayout
  selectable: boolean
  /**
   * Passed on to inline content and tables; code frames have no links and do not get it.
   */
  onOpenSessionLink?: (url: string) => void
}

/**
 * Read by heading level directly: 1 gives large, 2 medium, 3 small. From level 4 on nothing is
 * found and the caller falls back to small.
 */
const HEADINGS = ['large', 'large', 'medium', 'small'] as const

/**
 * A task's box goes before any number. The test is against undefined because false is a value of
 * its own: an unticked box.
 */
function markerOf({ ordered, marker, checked }: MobileMarkdownListItem): string {
  if (checked !== undefined) return checked ? '☑' : '☐'
  return ordered ? marker : '•'
}

/** One block of a text. Drawn again only when it has changed: while an answer streams, that is the last one. */
export const MarkdownBlock = memo(function MarkdownBlock(props: MarkdownBlockProps) {
  const { block, layout, selectable, onOpenSessionLink } = props
  const styles = useThemedStyles(createStyles)
  const padding = { horizontal: layout.codePaddingHorizontal, vertical: layout.codePaddingVertical }
  switch (block.type) {
    case 'code':
    case 'mermaid':
    case 'math':
      // Diagrams and formulas appear here as their source, and without a language for the
      // highlighter.
      return (
        <CodeBlock text={block.text} language={block.type === 'code' ? block.language : undefined} padding={padding} />
      )
    case 'table':
      return <MarkdownTable block={block} layout={layout} onOpenSessionLink={onOpenSessionLink} />
    case 'list_item':
      // A continued item gets an empty marker, yet the column keeps its minimum width, so its text
      // lines up with the part above.
      return (
        <View style={styles.item}>
          <Text style={[styles.marker, { minWidth: layout.markdownListMarkerWidth }]}>
            {block.textRunContinuation ? '' : markerOf(block)}
          </Text>
          <Text selectable={selectable} style={[styles.text, styles.fill]}>
            <MarkdownInlines inlines={block.inlines} onOpenSessionLink={onOpenSessionLink} />
          </Text>
        </View>
      )
    // Takes every type not named above, so a new kind of block with inlines is drawn as a plain
    // paragraph.
    default: {
      const isQuote = block.type === 'blockquote'
      const heading = block.type === 'heading' ? styles[HEADINGS[block.level] ?? 'small'] : null
      // Later styles win: a heading changes size or weight of the base text, and a quote its
      // colour. The small heading sets only the weight and keeps the body's size.
      const text = (
        <Text
          accessibilityRole={heading ? 'header' : undefined}
          selectable={selectable}
          style={[styles.text, heading, isQuote && styles.quoted]}
        >
          <MarkdownInlines inlines={block.inlines} onOpenSessionLink={onOpenSessionLink} />
        </Text>
      )
      // The bar at the side needs a view of its own around the text.
      return isQuote ? <View style={styles.quote}>{text}</View> : text
    }
  }
})

/**
 * Digits of equal width keep numbered markers aligned, and the zero minimum width lets an item's
 * text shrink and wrap beside its marker.
 */
const createStyles = (colors: Palette) =>
  ({
    text: { ...textStyles.bodyRelaxed, color: colors.textPrimary, writingDirection: 'auto' },
    large: { ...textStyles.title, fontWeight: fontWeight.semibold },
    medium: { fontSize: 18, lineHeight: 26, fontWeight: fontWeight.semibold },
    small: { fontWeight: fontWeight.semibold },
    item: { flexDirection: 'row', gap: spacing.xs },
    marker: { ...textStyles.bodyRelaxed, color: colors.textSecondary, fontVariant: ['tabular-nums'] },
    fill: { flex: 1, minWidth: 0 },
    quote: { paddingLeft: spacing.md, borderLeftWidth: 2, borderLeftColor: colors.border },
    quoted: { color: colors.textSecondary },
  }) as const
