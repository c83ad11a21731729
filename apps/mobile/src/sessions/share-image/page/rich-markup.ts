/*
 * Writes a rich block of an answer as HTML for the share page. A block made only of text-like
 * parts without captions goes through the page's own markdown; anything else is laid out and
 * written as one SVG of rectangles, images, vectors and texts. Names and values are turned into
 * attributes in one place, which also escapes them.
 */
import { escapeHtml } from '../../rich-text/pages/escape-html'
import { richMarkdown } from '../../rich-text/rich-answers/rich-answer-text'
import type { RichValue } from '../../rich-text/rich-answers/rich-answer-values'
import { layoutConversationShareRichAnswer } from '../layout/rich-answer-layout'
import { shareRichDocument } from '../layout/rich-document'
import type { ConversationShareColors, LayOutBody, ShareRichLayout, ShareVectorItem } from '../layout/shapes'
import type { ShareLoadedImage } from '../records/share-message'

/**
 * React's names become SVG's: fontSize is written as font-size.
 */
const kebab = (name: string) => name.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`)

/** Written without a value: an attribute that isn't there. */
const attributes = (values: Record<string, string | number | undefined>): string =>
  Object.entries(values)
    .flatMap(([name, value]) => (value === undefined ? [] : [` ${kebab(name)}="${escapeHtml(String(value))}"`]))
    .join('')

/** A drawing as markup, in its own box. */
export function shareVectorMarkup({ x, y, width, height, color, vector }: ShareVectorItem): string {
  // Shapes without a text get an empty one, so each is written with a closing tag.
  const shapes = vector.shapes.map(
    ({ type, props, text }) =>
      `<${type}${attributes(props as Record<string, string | number>)}>${escapeHtml(text ?? '')}</${type}>`,
  )
  // React's `viewBox` keeps its letters in SVG too.
  return `<svg${attributes({ x, y, width, height })} viewBox="${escapeHtml(vector.viewBox)}"${attributes({ fill: color })}>${shapes.join('')}</svg>`
}

/**
 * A drawing wider than its column shrinks with its proportions kept.
 */
const DRAWING_STYLE =
  'display:block;max-width:100%;height:auto;font-family:-apple-system,BlinkMacSystemFont,Arial,sans-serif'

/** What was laid out, as one drawing. */
export function shareRichLayoutMarkup(layout: ShareRichLayout, width: number): string {
  const { rectangles, images, vectors, textBlocks, height } = layout
  const texts = textBlocks.flatMap(({ lines, lineHeight, x, y, ...look }) =>
    lines.map((line, at) => {
      // The block's y is the baseline of its first line. With y 20 and a line height of 24, the
      // third line stands at 68.
      const place = { x, y: y + at * lineHeight, fill: look.color, fontSize: look.fontSize }
      const font = {
        fontWeight: look.bold ? 600 : 400,
        fontFamily: look.monospace ? 'monospace' : undefined,
        fontStyle: look.italic ? 'italic' : undefined,
        textDecoration: look.decoration,
      }
      return `<text${attributes({ ...place, ...font })}>${escapeHtml(line)}</text>`
    }),
  )
  // SVG paints in the order of the markup, so this order is the stacking: rectangles at the
  // bottom, then images, then vectors, with texts on top.
  return [
    `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" viewBox="0 0 ${width} ${height}" style="${DRAWING_STYLE}">`,
    ...rectangles.map((rectangle) => `<rect${attributes({ ...rectangle })}/>`),
    ...images.map(({ uri, ...box }) => `<image${attributes({ ...box, href: uri })}/>`),
    ...vectors.map(shareVectorMarkup),
    ...texts,
    '</svg>',
  ].join('')
}

/** Blocks that the page shows as it shows every other text. */
const WRITTEN = ['markdown', 'code', 'math', 'diagram']

/** A rich block of an answer: its texts as the page writes them, everything else as a drawing. */
export function conversationShareRichHtml(
  source: string,
  saved: Readonly<Record<string, RichValue>> | undefined,
  colors: ConversationShareColors,
  width: number,
  toFragment: (markdown: string) => string,
  layOutBody: LayOutBody,
  images: ReadonlyMap<string, ShareLoadedImage> | undefined,
): string {
  const { doc } = shareRichDocument(source, saved)
  // A single root of another kind, or one with a caption, sends the whole block to the drawing. So
  // does a block without roots, which would otherwise come out as an empty string.
  const roots = doc.roots.map((id) => doc.nodes.get(id))
  if (roots.length > 0 && roots.every((node) => node && WRITTEN.includes(node.kind) && !node.props.caption))
    return roots.map((node) => toFragment((node && richMarkdown(node)) ?? '')).join('')
  // Laid out from 0, 0, because the drawing has its own coordinates and the page places it.
  return shareRichLayoutMarkup(
    layoutConversationShareRichAnswer(source, saved, colors, 0, 0, width, layOutBody, images),
    width,
  )
}
