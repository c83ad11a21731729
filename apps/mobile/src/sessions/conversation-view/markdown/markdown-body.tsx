import { useRef } from 'react'
import { View } from 'react-native'
import type { MessageContentLayout } from '../../message-content-layout'
import { parseMobileMarkdownIncremental } from '../../rich-text/markdown-document'
import type { MobileMarkdownBlock, MobileMarkdownDocument } from '../../rich-text/markdown-model'
import { MarkdownBlock } from './markdown-block'

interface MarkdownBodyProps {
  text: string
  layout: MessageContentLayout
  selectable?: boolean
  onOpenSessionLink?: (url: string) => void
}

/** Parses on from where the text stood: an answer grows at its end. */
function useMarkdownBlocks(text: string): readonly MobileMarkdownBlock[] {
  const last = useRef<{ text: string; document: MobileMarkdownDocument } | null>(null)
  if (last.current?.text !== text) {
    last.current = { text, document: parseMobileMarkdownIncremental(text, last.current?.document) }
  }
  return last.current.document.blocks
}

const gapBefore = (
  block: MobileMarkdownBlock,
  previous: MobileMarkdownBlock | undefined,
  layout: MessageContentLayout,
) => {
  if (!previous || ('textRunContinuation' in block && block.textRunContinuation)) return 0
  return block.type === 'list_item' && previous.type === 'list_item' ? layout.markdownListGap : layout.markdownBodyGap
}

/** The text of a message, as its writer meant it. */
export function MarkdownBody({ text, layout, selectable = true, onOpenSessionLink }: MarkdownBodyProps) {
  const blocks = useMarkdownBlocks(text)
  return (
    <View>
      {blocks.map((block, index) => (
        <View key={block.key} style={{ marginTop: gapBefore(block, blocks[index - 1], layout) }}>
          <MarkdownBlock block={block} layout={layout} selectable={selectable} onOpenSessionLink={onOpenSessionLink} />
        </View>
      ))}
    </View>
  )
}
