import { useContext, useMemo, useRef } from 'react'
import { View } from 'react-native'
import { parseMobileMarkdownIncremental } from '../../rich-text/markdown/markdown-document'
import type { MobileMarkdownBlock, MobileMarkdownDocument } from '../../rich-text/markdown/markdown-model'
import { groupMobileMarkdownSelectableBlocks } from '../../rich-text/markdown/text-runs'
import { MarkdownContext } from './markdown-context'
import { MarkdownSingleBlock } from './markdown-single-block'
import { MarkdownTextRun } from './markdown-text-run'
import { usePictureAddress } from './use-picture-address'

/** Long answers are cut into several native texts. */
const RUN_LIMITS = { maxTextRunBlocks: 24, maxTextRunUtf16Length: 4_000, maxTextRunInlineFragments: 200 }

/** Markdown alone, drawn as the message around it says. */
export function MarkdownBodyBase({ text }: { text: string }) {
  const facts = useContext(MarkdownContext)
  const blocks = useMarkdownBlocks(text)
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
  const { layout, selectable } = facts
  return (
    <View>
      {groups.map((group, index) => {
        const isRun = group.type === 'text_run'
        const marginTop = index === 0 || (isRun && group.textRunContinuation) ? 0 : layout.markdownBodyGap
        return (
          <View key={group.key} style={{ marginTop }}>
            {isRun ? (
              <MarkdownTextRun blocks={group.blocks} layout={layout} selectable={selectable} />
            ) : (
              <MarkdownSingleBlock block={group.block} layout={layout} selectable={selectable} />
            )}
          </View>
        )
      })}
    </View>
  )
}

/** Parses on from where the text stood: an answer grows at its end. */
function useMarkdownBlocks(text: string): readonly MobileMarkdownBlock[] {
  const last = useRef<{ text: string; document: MobileMarkdownDocument } | null>(null)
  if (last.current?.text !== text) {
    last.current = { text, document: parseMobileMarkdownIncremental(text, last.current?.document) }
  }
  return last.current.document.blocks
}
