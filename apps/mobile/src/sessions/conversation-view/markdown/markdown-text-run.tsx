import { memo } from 'react'
import type { StyleProp, TextStyle } from 'react-native'
import { withKeys } from '@/lib/with-keys'
import { TextParagraph } from '@/platform/views/text-paragraph'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, textStyles } from '@/theme/tokens'
import type { MessageContentLayout } from '../../message-content-layout'
import { listItemMarkerText, type TextRunBlock } from '../../rich-text/markdown/text-runs'
import { MarkdownInlines } from './markdown-inlines'
import { SelectionMenuText } from './selection-menu-text'

interface MarkdownTextRunProps {
  blocks: readonly TextRunBlock[]
  layout: MessageContentLayout
  selectable: boolean
  textStyle?: StyleProp<TextStyle>
}

const HEADINGS = ['large', 'large', 'medium', 'small'] as const

/** Paragraphs, headings and lists in one text, so that a selection can go across them. */
export function MarkdownTextRun({ blocks, layout, selectable, textStyle }: MarkdownTextRunProps) {
  const styles = useThemedStyles(createStyles)
  return (
    <SelectionMenuText selectable={selectable} style={[styles.text, textStyle]} testID="message.markdownTextRun">
      {withKeys(blocks, ({ type }) => type).map(({ key, item: block }, index) => (
        <Paragraph
          key={key}
          block={block}
          layout={layout}
          first={index === 0}
          followsItem={blocks[index - 1]?.type === 'list_item'}
        />
      ))}
    </SelectionMenuText>
  )
}

interface ParagraphProps {
  block: TextRunBlock
  layout: MessageContentLayout
  first: boolean
  followsItem: boolean
}

const Paragraph = memo(function Paragraph({ block, layout, first, followsItem }: ParagraphProps) {
  const styles = useThemedStyles(createStyles)
  const isItem = block.type === 'list_item'
  const isHeading = block.type === 'heading'
  const gap = isItem && followsItem ? layout.markdownListGap : layout.markdownBodyGap
  return (
    <TextParagraph
      accessibilityRole={isHeading ? 'header' : undefined}
      first={first}
      gapBefore={block.textRunContinuation ? 0 : gap}
      marker={isItem && !block.textRunContinuation ? listItemMarkerText(block) : undefined}
      markerWidth={layout.markdownListMarkerWidth}
      depth={isItem ? block.depth : undefined}
      style={isHeading ? styles[HEADINGS[block.level] ?? 'small'] : null}
    >
      <MarkdownInlines inlines={block.inlines} />
    </TextParagraph>
  )
})

const createStyles = (colors: Palette) =>
  ({
    text: { ...textStyles.bodyRelaxed, color: colors.textPrimary },
    large: { ...textStyles.title, fontWeight: fontWeight.semibold },
    medium: { fontSize: 18, lineHeight: 26, fontWeight: fontWeight.semibold },
    small: { fontWeight: fontWeight.semibold },
  }) as const
