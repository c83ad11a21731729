/*
 * Computes where the texts, rectangles, images and vectors of a rich block go in a still picture.
 * A walk from the document's roots pushes absolute shapes into one shared collection, and each
 * step returns the height it used, which tells its caller where the next node begins. Text and
 * markdown go through the layout function that the caller hands in, so line breaking is done there
 * and not here. Which children are visited is decided by the document, not by the walk. The tile
 * for a video can also be laid out by itself.
 */
import { radius, spacing, typeScale } from '@/theme/tokens'
import { richChart, richLinePlot } from '../../rich-text/rich-answers/rich-answer-charts'
import type { RichNode } from '../../rich-text/rich-answers/rich-answer-nodes'
import {
  type RichVectorDrawing,
  type RichVectorShape,
  richColor,
  richVector,
} from '../../rich-text/rich-answers/rich-answer-style'
import { richMarkdown } from '../../rich-text/rich-answers/rich-answer-text'
import {
  type RichValue,
  richLabel,
  richNumber,
  richSlot,
  richString,
} from '../../rich-text/rich-answers/rich-answer-values'
import type { ShareLoadedImage } from '../records/share-message'
import { richEntryText, type ShareRichDocument, sharePalette, shareRichDocument, shareRichTitle } from './rich-document'
import { addShapes, type ConversationShareColors, emptyShapes, type LayOutBody, type ShareRichLayout } from './shapes'

type Images = ReadonlyMap<string, ShareLoadedImage> | undefined

/** A rich block as a picture shows it: what was chosen and computed, and nothing to press. */
export function layoutConversationShareRichAnswer(
  source: string,
  saved: Readonly<Record<string, RichValue>> | undefined,
  colors: ConversationShareColors,
  x: number,
  y: number,
  width: number,
  layOutBody: LayOutBody,
  images: Images,
): ShareRichLayout {
  const document = shareRichDocument(source, saved)
  const answer = new Answer(document, colors, layOutBody, images)
  const height = answer.placeAll(document.doc.roots, x, y, width)
  return { ...answer.shapes, height }
}

/**
 * The largest side of the badge. It equals the side of the drawing's viewBox, so at full size one
 * unit of the drawing is one unit of the layout.
 */
const BADGE = 56
const BADGE_VECTOR: RichVectorDrawing = {
  viewBox: '0 0 56 56',
  shapes: [
    { type: 'circle', props: { cx: 28, cy: 28, r: 28, fill: '#000000', fillOpacity: 0.55 } },
    { type: 'path', props: { d: 'M23 18 L38 28 L23 38 Z', fill: '#ffffff' } },
  ],
}

/** A film by its cover, with the mark of something that plays. */
export function layoutShareVideo(
  cover: ShareLoadedImage | null,
  colors: ConversationShareColors,
  x: number,
  y: number,
  width: number,
): ShareRichLayout {
  const ratio = cover ? cover.width / cover.height : 16 / 9
  // The height stops at four thirds of the width, and the tile then narrows to keep the cover's
  // ratio. A 9:16 cover in a width of 300 would be 533 high, is held to 400, and so becomes 225
  // wide. Without a cover the tile is 16:9.
  const height = Math.min(width / ratio, (width * 4) / 3)
  const tile = { x, y, width: Math.min(width, height * ratio), height }
  // The badge shrinks with a tile that is smaller than it, so it stays within the tile and in its
  // middle.
  const side = Math.min(BADGE, tile.width, tile.height)
  const badge = { x: x + (tile.width - side) / 2, y: y + (tile.height - side) / 2, width: side, height: side }
  return {
    textBlocks: [],
    rectangles: cover ? [] : [{ ...tile, fill: colors.surfaceChip, rx: radius.control }],
    images: cover ? [{ uri: cover.uri, ...tile }] : [],
    vectors: [{ ...badge, color: colors.textPrimary, overlay: true, vector: BADGE_VECTOR }],
    height,
  }
}

interface TextLook {
  fontSize?: number
  color?: string
  bold?: boolean
}

const BAR = 8
const MIN_COLUMN = 140
const MAX_VECTOR_HEIGHT = 480

class Answer {
  /**
   * Collects what all place methods push. The coordinates in it are final, so nothing may be moved
   * after it is added.
   */
  readonly shapes = emptyShapes()
  private readonly document: ShareRichDocument
  private readonly colors: ConversationShareColors
  private readonly layOutBody: LayOutBody
  private readonly images: Images

  constructor(document: ShareRichDocument, colors: ConversationShareColors, layOutBody: LayOutBody, images: Images) {
    this.document = document
    this.colors = colors
    this.layOutBody = layOutBody
    this.images = images
  }

  /** One below the other. */
  placeAll(ids: readonly string[], x: number, y: number, width: number): number {
    let height = 0
    for (const id of ids) {
      const node = this.document.doc.nodes.get(id)
      const placed = node ? this.place(node, x, y + height, width) : 0
      // A node that is unknown or takes no height, such as a button, leaves no gap behind.
      if (placed > 0) height += placed + spacing.lg
    }
    // Takes off the gap after the last node. With nothing placed the sum would be negative, hence
    // the lower bound of 0.
    return Math.max(0, height - spacing.lg)
  }

  /**
   * Places a node with its caption below. The caption's height and the gap before it are part of
   * the result, so the next node clears both.
   */
  private place(node: RichNode, x: number, y: number, width: number): number {
    const own = this.placeContent(node, x, y, width)
    const caption = richString(node, 'caption')
    if (!caption) return own
    const look = { fontSize: typeScale.footnote, color: this.colors.textSecondary }
    return own + spacing.xs + this.placeText(caption, x, y + own + spacing.xs, width, look)
  }

  /**
   * Returns the height of the node without its caption. A result of 0 means that there is nothing
   * to see, and placeAll relies on that to leave out the gap.
   */
  private placeContent(node: RichNode, x: number, y: number, width: number): number {
    const { colors, document } = this
    const { values } = document
    switch (node.kind) {
      case 'video':
        return this.add(layoutShareVideo(this.images?.get(richString(node, 'src')) ?? null, colors, x, y, width))
      case 'markdown':
      case 'code':
      case 'math':
      case 'diagram':
      case 'image':
      case 'audio':
        return this.add(this.layOutBody(richMarkdown(node) ?? '', x, y, width))
      case 'text':
        return this.placeText(richLabel(node, values), x, y, width)
      case 'heading':
        return this.placeText(richLabel(node, values), x, y, width, { fontSize: typeScale.title, bold: true })
      case 'stat': {
        const label = this.placeText(richString(node, 'label'), x, y, width, {
          fontSize: typeScale.footnote,
          color: colors.textSecondary,
        })
        const value = { fontSize: typeScale.headline, bold: true }
        // The value starts where the label ended, so a label that wraps to several lines pushes it
        // down.
        return label + this.placeText(richLabel(node, values), x, y + label, width, value)
      }
      case 'divider':
        this.shapes.rectangles.push({ x, y, width, height: 1, fill: colors.border })
        return 1
      case 'svg':
        return this.placeVector(node, x, y, width)
      case 'chart':
        // Every type other than `bar` is drawn as a line plot.
        return richString(node, 'type') === 'bar'
          ? this.placeBars(node, x, y, width)
          : this.placePlot(node, x, y, width)
      case 'check': {
        const title = shareRichTitle(node) || richString(node, 'text')
        return this.placeText(`${values.get(richSlot(node)) ? '☑' : '☐'} ${title}`, x, y, width)
      }
      case 'button':
        // A picture has nothing to press.
        return 0
      case 'row':
      case 'grid':
        return this.placeColumns(node, x, y, width)
      // Kinds without a case of their own show their entry text and below it their visible
      // children. Closed details give no children, so just their title remains.
      default: {
        const entry = richEntryText(node, values)
        const isOpenable = node.kind === 'details' || node.kind === 'group'
        const title = entry ? this.placeText(entry, x, y, width, { bold: isOpenable }) : 0
        const gap = title > 0 ? spacing.sm : 0
        const inside = this.placeAll(document.children(node), x, y + title + gap, width)
        // The gap under the title counts only if something stands below it. Otherwise placeAll
        // would add its own gap to an empty one.
        return inside > 0 ? title + gap + inside : title
      }
    }
  }

  private add(layout: ShareRichLayout): number {
    addShapes(this.shapes, layout)
    return layout.height
  }

  /** The body's layout reads markdown: what stands here is meant literally. */
  private placeText(text: string, x: number, y: number, width: number, look: TextLook = {}): number {
    // The body's layout has sizes of its own, so the text is laid out at the origin in a width
    // divided by the scale, and every position and size is then multiplied by it. At a scale of
    // 0.8 a width of 320 is laid out as 400 and comes back as 320. Starting at the origin keeps x
    // and y out of the scaling.
    const { fontSize = typeScale.bodyLarge, color = this.colors.textPrimary, bold = false } = look
    const literal = text.replace(/[\\`*_{}[\]<>#]/g, '\\$&')
    // The lower bound of 1 keeps the scale above zero, as the width is divided by it.
    const scale = Math.max(1, fontSize) / typeScale.bodyLarge
    const body = this.layOutBody(literal, 0, 0, width / scale)
    const textBlocks = body.textBlocks.map((block) => ({
      ...block,
      ...{ color, bold },
      x: x + block.x * scale,
      y: y + block.y * scale,
      fontSize: block.fontSize * scale,
      lineHeight: block.lineHeight * scale,
    }))
    // Takes the texts alone from the body's layout; the color and weight set above replace those
    // that it chose.
    addShapes(this.shapes, { textBlocks, rectangles: [], images: [], vectors: [] })
    return body.height * scale
  }

  /** Side by side as long as there is room for words. */
  private placeColumns(node: RichNode, x: number, y: number, width: number): number {
    const ids = this.document.children(node)
    const wanted = node.kind === 'grid' ? richNumber(node, 'columns', 2) : ids.length
    // One gap is added to the width because a line of columns has one gap fewer than columns. With
    // a gap of 16, a width of 320 gives 336 / 156, so two columns fit. The count must be at least
    // 1: the column width is divided by it and the loop below steps by it.
    const count = Math.max(
      1,
      Math.min(Math.round(wanted), Math.floor((width + spacing.lg) / (MIN_COLUMN + spacing.lg))),
    )
    const column = (width - spacing.lg * (count - 1)) / count
    let height = 0
    for (let first = 0; first < ids.length; first += count) {
      const heights = ids
        .slice(first, first + count)
        .map((id, at) => this.placeAll([id], x + at * (column + spacing.lg), y + height, column))
      // The next line starts below the tallest column of this one. A line in which nothing is
      // visible takes no room.
      const tallest = Math.max(...heights)
      if (tallest > 0) height += tallest + spacing.lg
    }
    return Math.max(0, height - spacing.lg)
  }

  private placeVector(node: RichNode, x: number, y: number, width: number): number {
    const vector = richVector(node, sharePalette(this.colors))
    // The first two numbers of the viewBox are its origin and don't matter for the proportions. A
    // size that is missing counts as 1.
    const [, , boxWidth = 1, boxHeight = 1] = vector.viewBox.split(' ').map(Number)
    // A 100 by 200 drawing in a width of 300 would be 600 high and is held to 480. The width of
    // its box stays the full one.
    const height = Math.min(MAX_VECTOR_HEIGHT, (width * boxHeight) / boxWidth)
    this.shapes.vectors.push({ x, y, width, height, color: this.colors.textPrimary, vector })
    return height
  }

  private placeBars(node: RichNode, x: number, y: number, width: number): number {
    const { surfaceChip, textSecondary } = this.colors
    const points = richChart(node, this.document.values)
    // Bars are measured against the largest absolute value: 4 and -2 give a full and a half bar,
    // and the sign is seen in the label alone. The tiny positive number keeps the division below
    // from being 0 / 0 when all values are zero.
    const largest = Math.max(...points.map(({ value }) => Math.abs(value)), Number.MIN_VALUE)
    const title = shareRichTitle(node)
    let height = title ? this.placeText(title, x, y, width, { bold: true }) + spacing.xs : 0
    for (const { label, value } of points) {
      height += this.placeText(`${label}: ${value}`, x, y + height, width, { fontSize: typeScale.footnote })
      const bar = { x, y: y + height, height: BAR, rx: radius.micro }
      // The track over the full width goes in before the bar, so that drawing in list order leaves
      // the bar on top.
      this.shapes.rectangles.push(
        { ...bar, width, fill: surfaceChip },
        { ...bar, width: (width * Math.abs(value)) / largest, fill: textSecondary },
      )
      height += BAR + spacing.sm
    }
    return height
  }

  private placePlot(node: RichNode, x: number, y: number, width: number): number {
    const { border, textPrimary, textSecondary } = this.colors
    // The plot is computed for the width at hand, and its points, ticks and margins are in its own
    // units. The viewBox below has the plot's size, so they are used without conversion.
    const plot = richLinePlot(richChart(node, this.document.values), width, node.props)
    const color = richColor(node.props.color, sharePalette(this.colors)) ?? textPrimary
    const words = { fontSize: typeScale.footnote, fill: textSecondary }
    const text = (value: string, props: RichVectorShape['props']): RichVectorShape => ({
      type: 'text',
      props: { ...words, ...props },
      text: value,
    })
    // The order is from back to front: grid lines with their tick labels, the line, its dots, the
    // labels below. Tick labels end 6 units left of the plot area, and sit 4 units lower than
    // their line because the y of a text is its baseline.
    const shapes: RichVectorShape[] = [
      ...plot.ticks.flatMap((tick): RichVectorShape[] => [
        {
          type: 'line',
          props: { x1: plot.left, x2: plot.width - plot.right, y1: tick.y, y2: tick.y, stroke: border, strokeWidth: 1 },
        },
        text(tick.label, { x: plot.left - 6, y: tick.y + 4, textAnchor: 'end' }),
      ]),
      {
        type: 'polyline',
        props: {
          points: plot.points.map((point) => `${point.x},${point.y}`).join(' '),
          ...{ fill: 'none', stroke: color, strokeWidth: 2 },
        },
      },
      ...plot.points.map(
        (point): RichVectorShape => ({
          type: 'circle',
          props: { cx: point.x, cy: point.y, r: 3, fill: color },
        }),
      ),
      ...plot.labels.map((label) => text(label.label, { x: label.x, y: plot.labelY, textAnchor: 'middle' })),
    ]
    const vector = { viewBox: `0 0 ${plot.width} ${plot.height}`, shapes }
    const title = shareRichTitle(node)
    // The title is laid out as ordinary text above the drawing, and the drawing is moved down by
    // its height and a gap.
    const top = title ? this.placeText(title, x, y, width, { bold: true }) + spacing.xs : 0
    this.shapes.vectors.push({ x, y: y + top, width, height: plot.height, color: textPrimary, vector })
    return top + plot.height
  }
}
