/*
 * Reduces a markdown text to its words by parsing it and joining what the blocks hold, with
 * pictures replaced by their alternative text. The preview first has rich blocks written out and
 * then folds all whitespace into single blanks.
 */
import { richAnswerText } from '../rich-answers/rich-answer-text'
import { parseMobileMarkdown } from './markdown-document'
import type { MobileMarkdownBlock, MobileMarkdownInline } from './markdown-model'

const inlineText = (inline: MobileMarkdownInline) => (inline.type === 'image' ? inline.alt : inline.text)
const textOf = (inlines: readonly MobileMarkdownInline[]) => inlines.map(inlineText).join('')

function blockText(block: MobileMarkdownBlock): string {
  if (block.type === 'table')
    return [block.header, ...block.rows.map(({ cells }) => cells)].flat().map(textOf).join(' ')
  // Blocks without inlines are code, diagrams and formulas, whose text is taken as it stands.
  return 'inlines' in block ? textOf(block.inlines) : block.text
}

/** A markdown text without its markers. */
export const markdownPlainText = (text: string): string => parseMobileMarkdown(text).map(blockText).join(' ')

/** The same on one line, with rich blocks written out. */
export const mobileMarkdownPreviewText = (text: string): string =>
  markdownPlainText(richAnswerText(text)).replace(/\s+/g, ' ').trim()
