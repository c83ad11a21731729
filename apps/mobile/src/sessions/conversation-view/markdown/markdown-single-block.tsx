import { lazy, Suspense, useContext } from 'react'
import { View } from 'react-native'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { spacing } from '@/theme/tokens'
import type { MessageContentLayout } from '../../message-content-layout'
import type { MobileMarkdownBlock } from '../../rich-text/markdown/markdown-model'
import { MessageHeavyContentVisibilityContext } from '../list/use-message-visibility'
import { CodeBlock } from './code-block'
import { DiagramFrame, FormulaFrame } from './drawing-frames'
import { MarkdownFlow } from './markdown-flow'
import { MarkdownTable } from './markdown-table'

/** They bring libraries of megabytes, which most conversations never need. */
const Diagram = lazy(async () => ({ default: (await import('./diagram')).Diagram }))
const MathFormula = lazy(async () => ({ default: (await import('./math-formula')).MathFormulaWebView }))

interface MarkdownSingleBlockProps {
  block: MobileMarkdownBlock
  /** Of a diagram or formula that is still being written, the source is shown: each piece of it would be drawn anew. */
  isOpen: boolean
  layout: MessageContentLayout
  selectable: boolean
}

/** A block that stands for itself: code, a table, a quote, a picture. */
export function MarkdownSingleBlock({ block, isOpen, layout, selectable }: MarkdownSingleBlockProps) {
  const styles = useThemedStyles(createStyles)
  const isNear = useContext(MessageHeavyContentVisibilityContext)
  switch (block.type) {
    case 'code':
      return (
        <CodeBlock
          text={block.text}
          language={block.language}
          padding={{ horizontal: layout.codePaddingHorizontal, vertical: layout.codePaddingVertical }}
          selectable={selectable}
        />
      )
    case 'mermaid': {
      const undrawn = <DiagramFrame source={block.text} />
      return isOpen ? (
        undrawn
      ) : (
        <Suspense fallback={undrawn}>
          <Diagram source={block.text} />
        </Suspense>
      )
    }
    case 'math': {
      const undrawn = <FormulaFrame source={block.text} />
      return isOpen ? (
        undrawn
      ) : (
        <Suspense fallback={undrawn}>
          <MathFormula source={block.text} active={isNear} testID="message.math" />
        </Suspense>
      )
    }
    case 'table':
      return <MarkdownTable block={block} layout={layout} selectable={selectable} />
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
}

const createStyles = (colors: Palette) =>
  ({
    quote: { paddingLeft: spacing.md, borderLeftWidth: 2, borderLeftColor: colors.border },
    quoted: { color: colors.textSecondary },
  }) as const
