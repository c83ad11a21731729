/*
 * Lays out a whole message as one column of absolute shapes. A running y moves down past each
 * block by its height and a gap, and the last gap is taken off at the end. Markdown is parsed to
 * blocks, whose inlines become styled runs that are broken into lines, with loaded pictures
 * between them. Rich blocks of an assistant's message go to the rich answer layout, which comes
 * back here for the texts within it, so the two call each other.
 */
import { splitRichAnswer } from 'tamber-shared/conversation/rich-answer-segments'
import { i18n } from '@/i18n/i18n'
import { lineHeight, radius, spacing, typeScale } from '@/theme/tokens'
import { tokenizeCode } from '../../rich-text/markdown/code-tokens'
import { latexToUnicodeApproximation } from '../../rich-text/markdown/latex-approximation'
import { parseMobileMarkdown } from '../../rich-text/markdown/markdown-document'
import {
  type MobileMarkdownBlock,
  type MobileMarkdownInline,
  type MobileMarkdownListItem,
  type MobileMarkdownTable,
  mobileMarkdownInlineHasMark,
} from '../../rich-text/markdown/markdown-model'
import type { ConversationShareMessage } from '../records/share-message'
import { layoutConversationShareRichAnswer } from './rich-answer-layout'
import {
  addShapes,
  type ConversationShareColors,
  emptyShapes,
  fitImage,
  type LayOutBody,
  type ShareRichLayout,
} from './shapes'
import { flowText, type ShareTextRun, textWidthEm } from './text-flow'

const IMAGE_GAP = 5
const INSET = 12
const QUOTE_BAR = 2
const MAX_CELL_PADDING = 8

/** What a message says, with everything that its markdown and its rich blocks hold, in a column of this width. */
export function layoutConversationShareRichBody(
  message: ConversationShareMessage,
  colors: ConversationShareColors,
  x: number,
  top: number,
  width: number,
): ShareRichLayout {
  const column = new Column(message, colors, x, top, width)
  // Parts take the place of the body when there are any, and the body is used when there are none.
  // The secondary body follows in both cases.
  for (const part of message.bodyParts ?? [{ kind: 'text' as const, text: message.body }]) {
    if (part.kind === 'text') column.addMarkdown(part.text)
    else column.addChip(part.label)
  }
  if (message.secondaryBody) column.addMarkdown(message.secondaryBody)
  // The column's y is absolute, so the start is subtracted along with the last gap. An empty
  // message gives 0 and not a negative height.
  return { ...column.shapes, height: Math.max(0, column.y - top - spacing.lg) }
}

/** Lays out texts that stand within a rich block of the message. */
export const textLayoutWithin =
  (message: ConversationShareMessage, colors: ConversationShareColors): LayOutBody =>
  (body, x, y, width) => {
    // Parts would win over the body and a secondary body would be added to it, so both are taken
    // out and the given text alone is laid out. The kind `user` keeps that text from being split
    // into rich blocks again, which ends the recursion after one level.
    const { bodyParts: _, secondaryBody: __, ...rest } = message
    return layoutConversationShareRichBody({ ...rest, kind: 'user', body }, colors, x, y, width)
  }

interface TextSize {
  fontSize?: number
  lineHeight?: number
  bold?: boolean
}

const SMALL = { fontSize: typeScale.footnote, lineHeight: lineHeight.bodySmall }

class Column {
  readonly shapes = emptyShapes()
  private readonly message: ConversationShareMessage
  private readonly colors: ConversationShareColors
  private readonly x: number
  private readonly width: number
  /**
   * Where the next block begins. The place methods read it and leave it as it is; the add methods
   * move it on once the height is known.
   */
  y: number

  constructor(message: ConversationShareMessage, colors: ConversationShareColors, x: number, y: number, width: number) {
    this.message = message
    this.colors = colors
    this.x = x
    this.y = y
    this.width = width
  }

  addMarkdown(text: string): void {
    // Rich blocks are looked for in an assistant's text alone. Other texts are one markdown
    // segment, whatever they contain.
    const segments =
      this.message.kind === 'assistant' ? splitRichAnswer(text) : [{ kind: 'markdown', source: text, key: 0 }]
    for (const { kind, source, key } of segments) {
      if (kind === 'markdown') this.addBlocks(source)
      else this.addRichAnswer(source, key)
    }
  }

  addChip(label: string): void {
    this.y += this.flow([{ text: label, color: this.colors.textSecondary }], this.x, this.y, this.width) + spacing.lg
  }

  private addRichAnswer(source: string, key: number): void {
    const { message, colors, x, y, width } = this
    const { images, richValues } = message
    const layOutBody = textLayoutWithin(message, colors)
    // The segment's key picks the values saved for this block. The written-out text in
    // rich-document uses the same key, so the picture and that text show the same state.
    const answer = layoutConversationShareRichAnswer(source, richValues?.[key], colors, x, y, width, layOutBody, images)
    addShapes(this.shapes, answer)
    this.y += answer.height + spacing.lg
  }

  private addBlocks(text: string): void {
    for (const block of parseMobileMarkdown(text)) {
      this.y += this.placeBlock(block) + spacing.lg
    }
  }

  private placeBlock(block: MobileMarkdownBlock): number {
    const { x, y, width, colors } = this
    switch (block.type) {
      case 'table':
        return this.placeTable(block)
      case 'code':
      case 'math':
      case 'mermaid': {
        // The text is laid out first because the frame takes its height from it, with the inset
        // added above and below.
        const text = this.flow(this.sourceRuns(block), x + INSET, y + INSET, width - 2 * INSET, SMALL)
        const height = text + 2 * INSET
        const rx = radius.container
        this.shapes.rectangles.push({ x, y, width, height, fill: colors.codeSurface, stroke: colors.border, rx })
        return height
      }
      case 'blockquote': {
        const height = this.placeInlines(block.inlines, x + INSET, y, width - INSET)
        this.shapes.rectangles.push({ x, y, width: QUOTE_BAR, height, fill: colors.border })
        return height
      }
      case 'list_item': {
        const marker = listMarkerText(block)
        const outer = (block.depth ?? 0) * spacing.xl
        // The text starts after the marker, however wide that is. A short marker gets the least
        // indent, and a long one such as `1000.` widens it instead of running into the words.
        // Nested items move right by one step for each level.
        const indent = outer + Math.max(spacing.xl, textWidthEm(marker) * typeScale.bodyLarge + spacing.sm)
        this.flow([{ text: marker, color: colors.textPrimary }], x + outer, y, indent - outer)
        // An item is at least one line high, so an empty one still has room for its marker.
        return Math.max(lineHeight.body, this.placeInlines(block.inlines, x + indent, y, width - indent))
      }
      case 'heading': {
        // Levels from 3 down share the size of body text and stand out by their weight.
        const fontSize = block.level === 1 ? typeScale.title : block.level === 2 ? typeScale.subtitle : typeScale.body
        return this.placeInlines(block.inlines, x, y, width, { fontSize, lineHeight: lineHeight.listTitle, bold: true })
      }
      case 'paragraph':
        return this.placeInlines(block.inlines, x, y, width)
    }
  }

  private sourceRuns(block: Extract<MobileMarkdownBlock, { type: 'code' | 'math' | 'mermaid' }>): ShareTextRun[] {
    const { textPrimary, syntax } = this.colors
    const plain = { color: textPrimary, monospace: true }
    if (block.type === 'math') return [{ ...plain, text: latexToUnicodeApproximation(block.text) }]
    if (block.type === 'mermaid') return [{ ...plain, text: block.text }]
    // Each token keeps its own run, so its color survives line breaking. A kind that the palette
    // has no color for is shown like plain code.
    return tokenizeCode(block.text, block.language).map(({ kind, text }) => ({
      ...{ text, monospace: true },
      color: kind === 'plain' ? textPrimary : (syntax[kind] ?? textPrimary),
    }))
  }

  private placeTable({ header, rows }: MobileMarkdownTable): number {
    const { x, width, colors } = this
    const all = [header, ...rows.map(({ cells }) => cells)]
    // The longest row sets the number of columns, and the header need not be that row. The lower
    // bound of 1 keeps the cell width finite for a table without cells.
    const count = Math.max(1, ...all.map((cells) => cells.length))
    const cellWidth = width / count
    // Padding shrinks in narrow cells so that words keep most of the room: a cell of 40 gets 5,
    // and from 64 on it is 8.
    const padding = Math.min(MAX_CELL_PADDING, cellWidth / 8)
    let top = this.y
    for (const [at, cells] of all.entries()) {
      const columns = Array.from({ length: count }, (_, column) => x + column * cellWidth)
      const size = { ...SMALL, bold: at === 0 }
      // All cells of a row are placed before their frames, since the frames share the height of
      // the tallest cell. A short row is filled up with empty cells.
      const heights = columns.map((left, column) =>
        this.placeInlines(cells[column] ?? [], left + padding, top + padding, cellWidth - 2 * padding, size),
      )
      const height = Math.max(lineHeight.body, ...heights) + 2 * padding
      const look = { fill: at === 0 ? colors.surfaceChip : 'none', stroke: colors.border }
      for (const left of columns) this.shapes.rectangles.push({ x: left, y: top, width: cellWidth, height, ...look })
      top += height
    }
    return top - this.y
  }

  /** A picture has lines of its own. */
  private placeInlines(
    inlines: readonly MobileMarkdownInline[],
    x: number,
    y: number,
    width: number,
    size: TextSize = {},
  ) {
    let height = 0
    let runs: ShareTextRun[] = []
    // Turns the runs gathered so far into lines below what is already placed. It has to run before
    // each picture and once after the last inline, or the text would land below the picture or be
    // lost.
    const endText = () => {
      height += this.flow(runs, x, y + height, width, size)
      runs = []
    }
    for (const inline of inlines) {
      // A picture that was not loaded has no entry here, so it goes on as a run and its
      // description flows with the words around it.
      const image = inline.type === 'image' ? this.message.images?.get(inline.url) : undefined
      if (!image) {
        runs.push(this.runOf(inline, size.bold))
        continue
      }
      endText()
      const box = fitImage(image, width)
      this.shapes.images.push({ uri: image.uri, x, y: y + height, ...box })
      height += box.height + IMAGE_GAP
    }
    endText()
    return height
  }

  private runOf(inline: MobileMarkdownInline, isBold = false): ShareTextRun {
    const has = (mark: 'strong' | 'emphasis' | 'strikethrough') => mobileMarkdownInlineHasMark(inline, mark)
    const isCode = inline.type === 'code'
    // A run carries one decoration, and a struck link shows the strike and not the underline.
    const decoration = has('strikethrough') ? 'line-through' : inline.type === 'link' ? 'underline' : undefined
    return {
      text: inline.type === 'math' ? latexToUnicodeApproximation(inline.text) : inlineText(inline),
      color: isCode ? this.colors.inlineCode : this.colors.textPrimary,
      ...((isBold || has('strong')) && { bold: true }),
      ...(has('emphasis') && { italic: true }),
      ...(isCode && { monospace: true }),
      ...(decoration && { decoration }),
    }
  }

  /**
   * Adds the lines to the column's shapes and returns their height. It doesn't move y, as a caller
   * may place several texts side by side.
   */
  private flow(runs: readonly ShareTextRun[], x: number, y: number, width: number, size: TextSize = {}): number {
    const { textBlocks, height } = flowText(runs, { x, y, width, fontSize: size.fontSize, lineHeight: size.lineHeight })
    for (const block of textBlocks) this.shapes.textBlocks.push(block)
    return height
  }
}

/** A picture that could not be loaded is there by its description. */
export const inlineText = (inline: MobileMarkdownInline): string =>
  inline.type === 'image' ? inline.alt.trim() || i18n.t('message.renderer.imageFallbackTitle') : inline.text

function listMarkerText({ ordered, marker, checked }: MobileMarkdownListItem): string {
  // An ordered item keeps its number before the box, so `2.` becomes `2. ☑` when checked. In an
  // unordered one the box replaces the bullet.
  if (checked === undefined) return marker
  return `${ordered ? `${marker} ` : ''}${checked ? '☑' : '☐'}`
}
