import { memo, useContext, useMemo, useRef } from 'react'
import { type TextStyle, View } from 'react-native'
import { withKeys } from '@/lib/with-keys'
import type { MessageContentLayout } from '../../message-content-layout'
import { recordMobileMarkdownParse } from '../../render-metrics'
import { endsInOpenBlock, parseMobileMarkdownIncremental } from '../../rich-text/markdown/markdown-document'
import type { MobileMarkdownDocument } from '../../rich-text/markdown/markdown-model'
import { groupMobileMarkdownSelectableBlocks, type SelectableBlocks } from '../../rich-text/markdown/text-runs'
import { MarkdownContext } from './markdown-context'
import { MarkdownSingleBlock } from './markdown-single-block'
import { MarkdownTextRun } from './markdown-text-run'
import { usePictureAddress } from './use-picture-address'

/** Long answers are cut into several native texts. */
const RUN_LIMITS = { maxTextRunBlocks: 24, maxTextRunUtf16Length: 4_000, maxTextRunInlineFragments: 200 }

/** Markdown alone, drawn as the message around it says. */
export function MarkdownBodyBase({ text, textAlign }: { text: string; textAlign?: TextStyle['textAlign'] }) {
  const facts = useContext(MarkdownContext)
  const document = useGrowingDocument(text)
  const { blocks } = document
  const addressOf = usePictureAddress()
  const groups = useMemo(
    () =>
      groupMobileMarkdownSelectableBlocks(blocks, {
        ...RUN_LIMITS,
        imageRendersPreview: ({ url }) => addressOf(url) !== null,
      }),
    [blocks, addressOf],
  )
  if (!facts) return null
  const { layout, selectable, streaming } = facts
  const openAt = streaming && endsInOpenBlock(document) ? groups.length - 1 : -1
  return (
    <View>
      {withKeys(groups, nameOfGroup).map(({ key, item }, index) => (
        <BlockGroup
          key={key}
          group={item}
          isFirst={index === 0}
          isOpen={index === openAt}
          layout={layout}
          selectable={selectable}
          textAlign={textAlign}
        />
      ))}
    </View>
  )
}

/** The key of a paragraph tells where it ends, and changes as it is written; its place among the texts does not. */
const nameOfGroup = (group: SelectableBlocks) => (group.type === 'text_run' ? 'text' : group.key)

interface BlockGroupProps {
  group: SelectableBlocks
  isFirst: boolean
  /** Still being written, and no diagram or formula yet. */
  isOpen: boolean
  layout: MessageContentLayout
  selectable: boolean
  textAlign?: TextStyle['textAlign']
}

/** While a text grows, only its last group is another one. */
const BlockGroup = memo(function BlockGroup({
  group,
  isFirst,
  isOpen,
  layout,
  selectable,
  textAlign,
}: BlockGroupProps) {
  const isRun = group.type === 'text_run'
  const marginTop = isFirst || (isRun && group.textRunContinuation) ? 0 : layout.markdownBodyGap
  return (
    <View style={{ marginTop }}>
      {isRun ? (
        <MarkdownTextRun
          blocks={group.blocks}
          layout={layout}
          selectable={selectable}
          textStyle={textAlign && { textAlign }}
        />
      ) : (
        <MarkdownSingleBlock block={group.block} isOpen={isOpen} layout={layout} selectable={selectable} />
      )}
    </View>
  )
})

/** Parses on from where the text stood: an answer grows at its end. */
function useGrowingDocument(text: string): MobileMarkdownDocument {
  const last = useRef<{ text: string; document: MobileMarkdownDocument } | null>(null)
  if (last.current?.text !== text) {
    const startedAt = performance.now()
    last.current = { text, document: parseMobileMarkdownIncremental(text, last.current?.document) }
    recordMobileMarkdownParse(last.current.document, performance.now() - startedAt)
  }
  return last.current.document
}
