/*
 * Turns collected prose into a finished block with its key and parsed inlines. Paragraphs of at
 * least LONG_PARAGRAPH_LENGTH outside a comment go through parseLongParagraph, which is given the
 * earlier block at the same start line; the others are parsed in full.
 */
import { earlierBlock } from './earlier-block'
import { LONG_PARAGRAPH_LENGTH, parseLongParagraph } from './long-paragraphs'
import { parseMobileMarkdownInlines } from './markdown-inlines'
import type { MobileMarkdownBlock, MobileMarkdownDocument, MobileMarkdownParagraph } from './markdown-model'

/** Lines of text that belong together, while they are collected. */
export interface Prose {
  kind: 'paragraph' | 'list_item' | 'blockquote'
  startLine: number
  from: number
  marker?: string
  /** Of a list item, the columns before its marker. */
  indent?: number
  /** Of a quote, without their markers. */
  lines?: string[]
}

interface Place {
  endLine: number
  blockIndex: number
  inComment: boolean
}

const TASK = /^\[([ xX])\][ \t]+/

export function proseBlock(
  { kind, startLine, marker = '' }: Prose,
  source: string,
  { endLine, blockIndex, inComment }: Place,
  previous: MobileMarkdownDocument | undefined,
): { block: MobileMarkdownBlock; reusedLength?: number } {
  if (kind === 'paragraph') {
    // Holds the end line, where quotes and items use the start line, so the key changes when
    // endLine does.
    const key = `p:${endLine}:${blockIndex}`
    if (inComment || source.length < LONG_PARAGRAPH_LENGTH) {
      return { block: { type: kind, key, inlines: parseMobileMarkdownInlines(source, inComment) } }
    }
    const { inlines, reusedLength, keepFor } = parseLongParagraph(source, earlierBlock(previous, startLine))
    const block: MobileMarkdownParagraph = { type: kind, key, inlines }
    keepFor(block)
    return { block, reusedLength }
  }
  if (kind === 'blockquote') {
    const inlines = parseMobileMarkdownInlines(source, inComment)
    return { block: { type: kind, key: `quote:${startLine}:${blockIndex}`, inlines } }
  }
  // "[x] Milk" gives checked true and the text "Milk". Without a box the checked field is left out
  // altogether.
  const task = TASK.exec(source)
  // Drops the indent of continuation lines, so it does not show up in the item's text.
  const text = (task ? source.slice(task[0].length) : source).replace(/\n[ \t]+/g, '\n')
  return {
    block: {
      type: kind,
      key: `item:${startLine}:${blockIndex}`,
      ordered: marker.length > 1,
      marker,
      ...(task && { checked: task[1] !== ' ' }),
      inlines: parseMobileMarkdownInlines(text, inComment),
    },
  }
}
