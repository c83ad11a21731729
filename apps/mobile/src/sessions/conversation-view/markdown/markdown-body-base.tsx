import { memo, useCallback, useContext, useMemo, useRef } from 'react'
import { type TextStyle, View } from 'react-native'
import { withKeys } from '@/lib/with-keys'
import type { MessageContentLayout } from '../../message-content-layout'
import { recordMobileMarkdownParse } from '../../render-metrics'
import { endsInOpenBlock, parseMobileMarkdownIncremental } from '../../rich-text/markdown/markdown-document'
import type { MobileMarkdownDocument, MobileMarkdownImage } from '../../rich-text/markdown/markdown-model'
import { groupMobileMarkdownSelectableBlocks, type SelectableBlocks } from '../../rich-text/markdown/text-runs'
import { sameElementRefs, shallowRecordEqual } from '../../store/record-equality'
import { MarkdownContext } from './markdown-context'
import { MarkdownSingleBlock } from './markdown-single-block'
import { MarkdownTextRun } from './markdown-text-run'
import { usePictureAddress } from './use-picture-address'

/** Long answers are cut into several native texts. */
const RUN_LIMITS = { maxTextRunBlocks: 24, maxTextRunUtf16Length: 4_000, maxTextRunInlineFragments: 200 }
const STRETCH_GROUPS = 16

/** Markdown alone, drawn as the message around it says. */
export function MarkdownBodyBase({ text, textAlign }: { text: string; textAlign?: TextStyle['textAlign'] }) {
  const facts = useContext(MarkdownContext)
  const document = useGrowingDocument(text)
  const { blocks } = document
  const addressOf = usePictureAddress()
  const imageRendersPreview = useCallback(({ url }: MobileMarkdownImage) => addressOf(url) !== null, [addressOf])
  const groups = useMemo(
    () => groupMobileMarkdownSelectableBlocks(blocks, { ...RUN_LIMITS, imageRendersPreview }),
    [blocks, imageRendersPreview],
  )
  if (!facts) return null
  const { layout, selectable, streaming } = facts
  const isOpen = streaming && endsInOpenBlock(document)
  const count = Math.ceil(groups.length / STRETCH_GROUPS)
  const stretches = Array.from({ length: count }, (_, at) =>
    groups.slice(at * STRETCH_GROUPS, (at + 1) * STRETCH_GROUPS),
  )
  return (
    <View>
      {withKeys(stretches, () => 'stretch').map(({ key, item }, index) => (
        <Stretch
          key={key}
          groups={item}
          isFirst={index === 0}
          isOpen={isOpen && index === count - 1}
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

interface PartProps {
  isFirst: boolean
  /** Its end is still being written, and no diagram or formula yet. */
  isOpen: boolean
  layout: MessageContentLayout
  selectable: boolean
  textAlign?: TextStyle['textAlign']
}

/** While a text grows, only its last stretch is looked at. */
const Stretch = memo(
  function Stretch({ groups, isFirst, isOpen, ...look }: PartProps & { groups: readonly SelectableBlocks[] }) {
    return withKeys(groups, nameOfGroup).map(({ key, item }, index) => (
      <BlockGroup
        key={key}
        group={item}
        isFirst={isFirst && index === 0}
        isOpen={isOpen && index === groups.length - 1}
        {...look}
      />
    ))
  },
  ({ groups, ...before }, { groups: groupsNow, ...now }) =>
    sameElementRefs(groups, groupsNow) && shallowRecordEqual(before, now),
)

/** While a text grows, only its last group is another one. */
const BlockGroup = memo(function BlockGroup({
  group,
  isFirst,
  isOpen,
  layout,
  selectable,
  textAlign,
}: PartProps & { group: SelectableBlocks }) {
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
