/*
 * Parses Markdown into blocks and turns each into HTML, with inline parts going through
 * `renderInline`. Plain text is escaped where it becomes content and attribute values are escaped
 * in `openTag`. Diagrams and formulas stay readable as source and carry it again in data
 * attributes. Prepared pictures and session titles are looked up in the options, which are handed
 * down through the calls.
 */
import { i18n } from '@/i18n/i18n'
import { parseSessionDeepLinkUrl } from '../links/session-links'
import { tokenizeCode } from '../markdown/code-tokens'
import { parseMobileMarkdown } from '../markdown/markdown-document'
import { isMobileMarkdownImageDirectUrl } from '../markdown/markdown-images'
import type {
  MobileMarkdownBlock,
  MobileMarkdownImage,
  MobileMarkdownInline,
  MobileMarkdownLink,
  MobileMarkdownListItem,
  MobileMarkdownMark,
} from '../markdown/markdown-model'
import { escapeHtml, escapeHtmlAttribute } from './escape-html'
import { repairMermaidSource } from './mermaid-repair'

export interface SelectableFragmentOptions {
  /** By the address in the text: what to show in its place. */
  imageSources?: ReadonlyMap<string, { uri: string }>
  /**
   * By session id. A label that the link has of its own comes before this title.
   */
  sessionLinkTitles?: ReadonlyMap<string, string>
  /** Marks every block with the line of the text that it starts in. */
  preserveLineCount?: boolean
}

/**
 * Also gives the tags of inline parts that are themselves strong, emphasised or struck through.
 */
const MARK_TAGS: Record<MobileMarkdownMark, string> = { strong: 'strong', emphasis: 'em', strikethrough: 'del' }

/**
 * `content` goes in as it is, so plain text must be escaped before it gets here.
 */
const element = (tag: string, content: string, attributes: Record<string, string | number | undefined> = {}) =>
  `${openTag(tag, attributes)}${content}</${tag}>`

function openTag(tag: string, attributes: Record<string, string | number | undefined>): string {
  // Only undefined leaves an attribute out; an empty text is still written, as in
  // `data-zqt-alt=""`.
  const written = Object.entries(attributes).flatMap(([name, value]) =>
    value === undefined ? [] : [` ${name}="${escapeHtmlAttribute(String(value))}"`],
  )
  return `<${tag}${written.join('')}>`
}

/** Markdown as HTML that can be selected freely. Every text in it is escaped. */
export function buildSelectableMarkdownFragmentHtml(markdown: string, options: SelectableFragmentOptions = {}): string {
  return parseMobileMarkdown(markdown, { preserveLineCount: options.preserveLineCount === true })
    .map((block) => {
      const html = renderBlock(block, options)
      // The wrapper exists only for blocks with a known line, so the children of the fragment
      // differ with that option.
      return block.srcLine === undefined ? html : element('div', html, { 'data-src-line': block.srcLine })
    })
    .join('')
}

function renderBlock(block: MobileMarkdownBlock, options: SelectableFragmentOptions): string {
  const inlinesOf = (inlines: MobileMarkdownInline[]) => inlines.map((inline) => renderInline(inline, options)).join('')
  const row = (cells: MobileMarkdownInline[][], tag: string) =>
    element('tr', cells.map((cell) => element(tag, inlinesOf(cell))).join(''))
  switch (block.type) {
    case 'paragraph':
      return element('p', inlinesOf(block.inlines))
    case 'heading':
      // Keeps the tag within h1 to h6: a level of 0 gives h1 and one of 9 gives h6.
      return element(`h${Math.min(6, Math.max(1, block.level))}`, inlinesOf(block.inlines))
    case 'blockquote':
      return element('blockquote', inlinesOf(block.inlines))
    case 'list_item': {
      const marker = element('span', escapeHtml(listMarker(block)), { class: 'list-marker' })
      // Nesting is shown by a margin, as rows are not nested in each other: depth 2 gives 3em, and
      // depth 0 needs no style.
      return element('div', marker + element('span', inlinesOf(block.inlines), { class: 'list-text' }), {
        class: 'list-row',
        style: block.depth ? `margin-inline-start:${block.depth * 1.5}em` : undefined,
      })
    }
    case 'code': {
      const tokens = tokenizeCode(block.text, block.language).map(({ kind, text }) =>
        kind === 'plain' ? escapeHtml(text) : element('span', escapeHtml(text), { class: `syn-${kind}` }),
      )
      return element('pre', element('code', tokens.join('')))
    }
    case 'mermaid': {
      // The second source is written only when the repair changed something, so its presence means
      // there is another text to try. The `// mermaid` line is for the reader and is not part of
      // either attribute.
      const repaired = repairMermaidSource(block.text)
      const holder = element('code', escapeHtml(`// mermaid\n${block.text}`), {
        'data-mermaid-source': block.text,
        'data-mermaid-repaired-source': repaired === block.text ? undefined : repaired,
      })
      return element('pre', holder)
    }
    case 'math':
      return element('div', element('pre', escapeHtml(block.text)), {
        class: 'zqt-math-block',
        'data-katex-display': 1,
        'data-latex': block.text,
      })
    case 'table': {
      const body = block.rows.map(({ cells }) => row(cells, 'td')).join('')
      return element('table', element('thead', row(block.header, 'th')) + element('tbody', body))
    }
  }
}

function listMarker({ checked, ordered, marker }: MobileMarkdownListItem): string {
  // An unticked task has `checked` false, while an ordinary item has it undefined; a plain truth
  // test would lose the empty box.
  if (checked !== undefined) return checked ? '✓' : '□'
  return ordered ? marker : '•'
}

export function renderInline(inline: MobileMarkdownInline, options: SelectableFragmentOptions = {}): string {
  const { marks = [] } = inline
  // Wraps from the last mark to the first, so the first ends up outermost: strong and emphasis
  // around x give strong with em inside it.
  return marks.reduceRight((html, mark) => element(MARK_TAGS[mark], html), renderUnmarked(inline, options))
}

function renderUnmarked(inline: MobileMarkdownInline, options: SelectableFragmentOptions): string {
  switch (inline.type) {
    case 'text':
      return escapeHtml(inline.text)
    case 'code':
      return element('code', escapeHtml(inline.text))
    case 'math':
      return element('span', element('em', escapeHtml(inline.text)), {
        class: 'zqt-math-inline',
        'data-latex': inline.text,
      })
    case 'link':
      return renderLink(inline, options)
    case 'image':
      return options.imageSources ? renderPreparedImage(inline, options.imageSources) : renderImage(inline)
    // What remains are the types that share their names with the keys of `MARK_TAGS`.
    default:
      return element(MARK_TAGS[inline.type], escapeHtml(inline.text))
  }
}

function renderLink({ url, text }: MobileMarkdownLink, { sessionLinkTitles }: SelectableFragmentOptions): string {
  // Only web addresses become anchors. A session link becomes a chip, and any other address, such
  // as a relative path, leaves just its text.
  if (/^https?:\/\//i.test(url)) return element('a', escapeHtml(text), { href: url })
  const session = parseSessionDeepLinkUrl(url)
  if (!session) return escapeHtml(text)
  // A bare link has its own address as text, which is no label. The title comes next, and the
  // fallback also covers an empty title.
  const ownLabel = text.trim() !== url ? text.trim() : ''
  const label = ownLabel || sessionLinkTitles?.get(session.sessionId) || i18n.t('message.renderer.sessionChipFallback')
  return element('span', `›&nbsp;${escapeHtml(label)}`, { class: 'zqt-session-chip' })
}

const altOf = ({ alt }: MobileMarkdownImage) => alt || i18n.t('message.renderer.imageFallbackTitle')

function renderPreparedImage(image: MobileMarkdownImage, sources: ReadonlyMap<string, { uri: string }>): string {
  // Only image data is shown. The address from the text is never written out, so the fragment
  // cannot load it.
  const uri = sources.get(image.url)?.uri
  return uri?.startsWith('data:image/')
    ? openTag('img', { src: uri, alt: altOf(image) })
    : element('span', escapeHtml(altOf(image)), { class: 'zqt-image-chip' })
}

function renderImage(image: MobileMarkdownImage): string {
  // The chip keeps the address and the raw alternative text in data attributes, while its visible
  // text may be the translated fallback. For a real picture the height is written only when it is
  // at most four times the width and at least a quarter of it; a height without a width is kept
  // too.
  const { url, alt, width, height } = image
  if (!isMobileMarkdownImageDirectUrl(url)) {
    const attributes = { class: 'zqt-image-chip', 'data-zqt-src': url, 'data-zqt-alt': alt }
    return element('span', escapeHtml(altOf(image)), attributes)
  }
  // A picture of an odd shape keeps its own proportions.
  const isUsual = height !== undefined && (width === undefined || (height / width >= 0.25 && height / width <= 4))
  return openTag('img', {
    src: url,
    'data-zqt-src': url,
    alt: altOf(image),
    width,
    height: isUsual ? height : undefined,
  })
}
