import { lazy, memo, Suspense, useContext } from 'react'
import { View } from 'react-native'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { spacing } from '@/theme/tokens'
import type { MessageContentLayout } from '../../message-content-layout'
import type { MobileMarkdownBlock } from '../../rich-text/markdown/markdown-model'
import { MessageHeavyContentVisibilityContext } from '../list/use-message-visibility'
import { CodeBlock } from './code-block'
import { MarkdownFlow } from './markdown-flow'
import { MarkdownTable } from './markdown-table'

/** They bring libraries of megabytes, which most conversations never need. */
const Diagram = lazy(async () => ({ default: (await import('./diagram')).Diagram }))
const MathFormula = lazy(async () => ({ default: (await import('./math-formula')).MathFormulaWebView }))

interface MarkdownSingleBlockProps {
  block: MobileMarkdownBlock
  layout: MessageContentLayout
  selectable: boolean
}

/** A block that stands for itself: code, a table, a quote, a picture. */
export const MarkdownSingleBlock = memo(function MarkdownSingleBlock(props: MarkdownSingleBlockProps) {
  const { block, layout, selectable } = props
  const styles = useThemedStyles(createStyles)
  const isNear = useContext(MessageHeavyContentVisibilityContext)
  switch (block.type) {
    case 'code':
      return (
        <CodeBlock
          text={block.text}
          language={block.language}
          padding={{ horizontal: layout.codePaddingHorizontal, vertical: layout.codePaddingVertical }}
        />
      )
    case 'mermaid':
      return (
        <Suspense fallback={<View style={{ height: 200 }} />}>
          <Diagram source={block.text} />
        </Suspense>
      )
    case 'math':
      return (
        <Suspense fallback={<View style={{ height: 60 }} />}>
          <MathFormula source={block.text} active={isNear} testID="message.math" />
        </Suspense>
      )
    case 'table':
      return <MarkdownTable block={block} layout={layout} />
    case 'blockquote':
      return (
        <View style={styles.quote}>
          <MarkdownFlow
            block={{ type: 'paragraph', key: block.key, inlines: block.inlines }}
            layout={layout}
            selectable={selectable}
            textStyle={styles.quoted}
          />
        </View>
      )
    default:
      return <MarkdownFlow block={block} layout={layout} selectable={selectable} />
  }
})

const createStyles = (colors: Palette) =>
  ({
    quote: { paddingLeft: spacing.md, borderLeftWidth: 2, borderLeftColor: colors.border },
    quoted: { color: colors.textSecondary },
  }) as const
