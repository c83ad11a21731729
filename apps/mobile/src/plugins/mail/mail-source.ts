/*
 * Reads mail HTML with parse5 for two purposes: to find each piece of text with its offsets, so
 * that an edit can be cut into the source without writing the rest anew, and to build a reduced
 * document for showing. `mailTextParagraphs` walks the tree and is the base of both. A run's id is
 * its index in `mailInlineRuns`; `safeMailDocument` writes it on a span and `applyMailInlineEdits`
 * looks it up, so both must be given the same source. Nothing is kept between calls.
 */
import { type DefaultTreeAdapterTypes, html as htmlNames, parse, serialize } from 'parse5'
import { MAIL_HTML_MAX_VALUE, WISP_CARD_FORM_MAX_VALUE } from 'tamber-shared/card-forms'
import { MAIL_CID, MAIL_RUN } from './page/mail-messages'

type Node = DefaultTreeAdapterTypes.Node
type Parent = DefaultTreeAdapterTypes.ParentNode
type Element = DefaultTreeAdapterTypes.Element
type Text = DefaultTreeAdapterTypes.TextNode

/** A piece of a mail's text and its place in the source. Its id is its index. */
export interface MailInlineRun {
  start: number
  end: number
  /** As people read it: where the source breaks its lines is nothing that they see. */
  text: string
  /** Where the node of the text begins, with the space around the words. */
  nodeStart: number
  /** Space counts as it is written. */
  isPreformatted: boolean
  /** The source at this place is one piece of text and nothing else: only then can it be replaced. */
  isPlain: boolean
}
const words = (text: string) => new Set(text.split(' '))
/**
 * An element that is not listed here is left out of the shown mail together with its content.
 */
const KEPT = words(
  'html head body style a b strong i em u s strike p div span br hr blockquote pre code ul ol li h1 h2 h3 h4 h5 h6 table thead tbody tfoot tr td th colgroup col img font sub sup section header footer main article center small big address del ins dl dt dd abbr cite q mark tt kbd samp var label caption figure figcaption nav aside time wbr',
)
/**
 * Attributes outside this list are dropped, event handlers among them. `style`, `href` and `src`
 * are checked further in `safeMailDocument`.
 */
const KEPT_ATTRIBUTES = words(
  'class id href src alt title width height colspan rowspan align valign dir color bgcolor face size cellpadding cellspacing role hidden aria-hidden style',
)
/**
 * Text in these is not part of what people read, so it gives no runs. `style` is in KEPT too: its
 * rules still shape the shown mail.
 */
const SKIPPED = words('head script style template noscript svg math iframe object textarea select')
/**
 * Each of these starts and ends a paragraph. Cells are among them, so two cells in a row never
 * flow into one paragraph.
 */
const BREAKS = words(
  'p div section article header footer main blockquote pre li ul ol table tr td th h1 h2 h3 h4 h5 h6',
)

const isElement = (node: Node): node is Element => 'tagName' in node
const isText = (node: Node): node is Text => node.nodeName === '#text'
const attribute = (element: Element, name: string) => element.attrs.find((one) => one.name === name)?.value
const isHidden = (element: Element) =>
  SKIPPED.has(element.tagName) ||
  attribute(element, 'hidden') !== undefined ||
  attribute(element, 'aria-hidden') === 'true'

interface Paragraph {
  text: string
  runs: MailInlineRun[]
}
const SPACE = ' \t\r\n\f'
const SPACES = /[ \t\r\n\f]+/g
const hasLineEnd = (text: string) => /[\r\n]/.test(text)
/** A line of the source ends and the next one is indented: on the screen that is one space. */
const joinLines = (space: string) => (hasLineEnd(space) ? ' ' : space)
/**
 * Looks at the tag and its own `style` attribute; rules from a style sheet or a class are not
 * considered.
 */
const keepsSpace = (element: Element) =>
  element.tagName === 'pre' || /white-space\s*:\s*(?:pre|break)/i.test(attribute(element, 'style') ?? '')

/** How many characters there only break and indent the source; beside a block they are nothing on the screen. */
function indentation(text: string, isAtEnd: boolean): number {
  let length = 0
  while (length < text.length && SPACE.includes(text.at(isAtEnd ? -1 - length : length) ?? '')) length++
  // Space counts as indentation if a line end is in it. At the end of "a " that gives 0, at the
  // end of "a" with a line end and two spaces it gives 3.
  return hasLineEnd(isAtEnd ? text.slice(text.length - length) : text.slice(0, length)) ? length : 0
}

/** The run without the space that only the source has. */
function asRead(source: string, run: MailInlineRun, before?: MailInlineRun, after?: MailInlineRun): MailInlineRun {
  const { start, end, text } = run
  if (run.isPreformatted || text === '\n') return run
  // Space is cut at the edges of a line alone. Between two runs on one line it separates words and
  // has to stay.
  const isFirst = !before || before.text === '\n'
  const isLast = !after || after.text === '\n'
  // A line may end in two characters there, and in one here.
  const within = (whole: string): [number, number] => [
    isFirst ? indentation(whole, false) : 0,
    whole.length - (isLast ? indentation(whole, true) : 0),
  ]
  // Measured once in the source and once in the text. Behind "Ada", a two-character line end with
  // two spaces is four characters in the source and three in the text.
  const [from, to] = within(source.slice(start, end))
  const words = text.slice(...within(text)).replace(SPACES, joinLines)
  return { ...run, start: start + from, end: start + to, text: words }
}

/**
 * Gathers runs in reading order and closes them into a paragraph wherever a block starts or ends.
 * At least one paragraph with one run comes back, so even an empty mail has a place to write.
 */
export function mailTextParagraphs(source: string): Paragraph[] {
  const paragraphs: Paragraph[] = []
  let runs: MailInlineRun[] = []
  // Where a mail without text gets its one run: before the closing body tag, or at the end of the
  // source if that tag is missing.
  let bodyEnd = source.length
  // Runs are trimmed here and not when they are found, because `asRead` needs the neighbours on
  // both sides. A blank paragraph is kept when its own block ends, so an empty line stays open to
  // typing; blanks left over between blocks are dropped.
  const close = (keepsBlank: boolean) => {
    const read = runs.map((run, at) => asRead(source, run, runs[at - 1], runs[at + 1]))
    const text = read.map((run) => run.text).join('')
    if (text.trim() || (keepsBlank && runs.length > 0)) paragraphs.push({ text, runs: read })
    runs = []
  }
  const add = (start: number, end: number, text: string, isPlain = true, isPreformatted = false) =>
    runs.push({ start, end, text, nodeStart: start, isPlain, isPreformatted })
  const visit = (node: Node, isPreformatted = false): void => {
    const place = node.sourceCodeLocation
    if (isText(node)) {
      // Blank text with a line end is layout of the source. A single space between two inline
      // elements has none and stays a run, or the words would stick together.
      const isIndentation = !node.value.trim() && /[\r\n]/.test(node.value)
      if (!place || isIndentation) return
      const { startOffset: start, endOffset: end } = place
      // Stray text of a table is gathered from places with cells between them.
      const isPlain = !source.slice(start, end).includes('<')
      add(start, end, node.value, isPlain, isPreformatted)
      return
    }
    if (!isElement(node)) {
      if ('childNodes' in node) for (const child of node.childNodes) visit(child)
      return
    }
    if (node.tagName === 'body' && node.sourceCodeLocation?.endTag) bodyEnd = node.sourceCodeLocation.endTag.startOffset
    if (isHidden(node)) return
    if (node.tagName === 'br') {
      // The run covers the whole tag, so replacing its text replaces the line break itself.
      if (place) add(place.startOffset, place.endOffset, '\n')
      return
    }
    const breaks = BREAKS.has(node.tagName)
    if (breaks) close(false)
    // Remembered to tell, once the children are done, whether the block gave any paragraph.
    const before = paragraphs.length
    for (const child of node.childNodes) visit(child, isPreformatted || keepsSpace(node))
    if (!breaks) return
    const startTag = node.sourceCodeLocation?.startTag
    // An empty block gets a run of no length right behind its start tag: for "<p></p>" both
    // offsets are 3, and typed text is put in there. A block that the parser added by itself has
    // no start tag and gets none.
    if (runs.length === 0 && paragraphs.length === before && startTag) add(startTag.endOffset, startTag.endOffset, '')
    close(true)
  }
  visit(parse(source, { sourceCodeLocationInfo: true }))
  close(false)
  if (paragraphs.length > 0) return paragraphs
  add(bodyEnd, bodyEnd, '')
  return [{ text: '', runs }]
}

export const mailInlineRuns = (source: string): MailInlineRun[] =>
  mailTextParagraphs(source).flatMap(({ runs }) => runs)

/**
 * The ampersand has to come first, or those of the entities made next would be escaped again.
 */
const escapeText = (text: string) =>
  text
    .replace(/&/g, '&amp;')
    .replace(/</g, '&lt;')
    .replace(/>/g, '&gt;')
    .replace(/\r\n|\r|\n/g, '<br>')

/** The source of the run with nothing changed but what differs in its text. */
function rewrite(written: string, { text: before, isPreformatted }: MailInlineRun, after: string): string {
  // Cuts the source into signs that each stand for one character of the text: an entity is one
  // sign, and so is space with a line end in it, which reads as one space. "Dear&nbsp;Fern" has 14
  // characters and 9 signs. Thus a position in the text is also a position in `signs`. Where space
  // counts as written, it is split into single characters.
  const signs = (written.match(/[ \t\r\n\f]+|&(?:#\w+|\w+);|[\s\S]/g) ?? []).flatMap((sign) =>
    SPACE.includes(sign.charAt(0)) && (isPreformatted || !hasLineEnd(sign)) ? [...sign] : [sign],
  )
  // Some signs stand for several characters, or for none.
  if (signs.length !== before.length) return escapeText(after)
  const shorter = Math.min(before.length, after.length)
  // From "ten beds" to "two beds", 1 character agrees at the front and 5 at the end, so just "wo"
  // is written. Entities in the parts that agree keep the spelling of the source.
  let same = 0
  while (same < shorter && before[same] === after[same]) same++
  let sameEnd = 0
  // The limit leaves out what the front has already used, so the two parts cannot overlap. From
  // "aa" to "aaa" the front takes 2, the end 0, and one "a" is added.
  while (sameEnd < shorter - same && before.at(-1 - sameEnd) === after.at(-1 - sameEnd)) sameEnd++
  const changed = escapeText(after.slice(same, after.length - sameEnd))
  // Counted from the front, because `slice(-0)` would return every sign when nothing agrees at the
  // end.
  return signs.slice(0, same).join('') + changed + signs.slice(signs.length - sameEnd).join('')
}

/** The source with nothing changed but these runs; null when that makes no mail that can be sent. */
export function applyMailInlineEdits(
  source: string,
  edits: Readonly<Record<string, string>>,
): { html: string; text: string } | null {
  const runs = mailInlineRuns(source)
  const changed: { run: MailInlineRun; text: string }[] = []
  for (const [id, text] of Object.entries(edits)) {
    // Accepts an index in its plain spelling: "4" passes, "04" and "-1" do not. One unknown id
    // refuses the whole set, since it points to edits made on another source.
    const run = /^(?:0|[1-9]\d*)$/.test(id) ? runs[Number(id)] : undefined
    if (!run || text.length > WISP_CARD_FORM_MAX_VALUE || text.includes('\0')) return null
    // Comes before the test of `isPlain`: a run that cannot be replaced does no harm while its
    // text is unchanged.
    if (text === run.text) continue
    if (!run.isPlain) return null
    changed.push({ run, text })
  }
  let html = source
  // From the back to the front, so a change never shifts the offsets of runs still to be written.
  for (const { run, text } of changed.sort((a, b) => b.run.start - a.run.start))
    html = html.slice(0, run.start) + rewrite(source.slice(run.start, run.end), run, text) + html.slice(run.end)
  // Read from the new HTML and not put together from the edits, so the plain text says what the
  // HTML shows, with a blank line between paragraphs.
  const text = mailTextParagraphs(html)
    .map((paragraph) => paragraph.text)
    .join('\n\n')
  return html.length <= MAIL_HTML_MAX_VALUE && text.length <= WISP_CARD_FORM_MAX_VALUE ? { html, text } : null
}

const cleanCss = (css: string) =>
  /expression|\\/i.test(css) ? '' : css.replace(/@import[^;]*;?/gi, '').replace(/url\([^)]*\)/gi, 'none')

/** By which names the text shows pictures that came with the mail. */
export function mailPictureIds(source: string): string[] {
  const found: string[] = []
  const visit = (node: Node): void => {
    // Goes by tag, not by the `hidden` attribute: a picture in a hidden block still counts as
    // standing in the text.
    if (isElement(node) && SKIPPED.has(node.tagName)) return
    const address = isElement(node) && node.tagName === 'img' ? attribute(node, 'src') : undefined
    if (address?.startsWith('cid:')) found.push(address.slice('cid:'.length))
    if ('childNodes' in node) for (const child of node.childNodes) visit(child)
  }
  visit(parse(source))
  return found
}

/** Where a picture outside of the mail lies; null for what is none. */
export function externalMailImageUrl(source: string): string | null {
  // Such an address takes its scheme from the page around it; a mail has none, so https is
  // assumed.
  const text = source.startsWith('//') ? `https:${source}` : source
  const url = URL.canParse(text) ? new URL(text) : null
  const isWeb = url?.protocol === 'https:' || url?.protocol === 'http:'
  // Addresses with a name or password in them are refused, and `cid:`, `data:` and relative ones
  // give null as well.
  return url && isWeb && !url.username && !url.password ? url.href : null
}

/** Loading these would tell the sender that the mail is read. */
export function hasMailExternalImages(source: string): boolean {
  const visit = (node: Node): boolean => {
    // What is dropped from the shown mail loads nothing, so pictures in there do not count. The
    // document node is no element and passes.
    if (isElement(node) && !KEPT.has(node.tagName)) return false
    if (isElement(node) && node.tagName === 'img' && externalMailImageUrl(attribute(node, 'src') ?? '')) return true
    return 'childNodes' in node && node.childNodes.some(visit)
  }
  return visit(parse(source))
}

function pictureAttributes(source: string, loadsPictures: boolean): { name: string; value: string }[] {
  // The name is kept without a `src`, so the browser requests nothing for it.
  if (source.startsWith('cid:')) return [{ name: MAIL_CID, value: source.slice('cid:'.length) }]
  // Pictures held in the mail itself are limited to these four types.
  if (/^data:image\/(?:png|jpeg|gif|webp);base64,/i.test(source)) return [{ name: 'src', value: source }]
  const outside = loadsPictures ? externalMailImageUrl(source) : null
  // The image element stays, with no address to load from.
  if (!outside) return []
  return [
    { name: 'src', value: outside },
    { name: 'referrerpolicy', value: 'no-referrer' },
  ]
}

interface MailView {
  isEditable: boolean
  loadsPictures: boolean
}

/** The mail without anything that runs, loads or leads away by itself. */
export function safeMailDocument(source: string, { isEditable, loadsPictures }: MailView): string {
  // The offsets are needed because nodes and runs come from separate parses and are matched by
  // their place in the source.
  const document = parse(source, { sourceCodeLocationInfo: true })
  const runs = isEditable ? mailInlineRuns(source) : []
  // Keyed by `nodeStart`, not `start`: the latter may have moved past indentation, while a node
  // knows where it begins with its space.
  const idAt = new Map(runs.flatMap((run, id) => (run.text ? [[run.nodeStart, id] as const] : [])))
  // These belong to no text node. Their `start` is the end of a block's start tag, by which
  // `rebuild` finds the block.
  const emptyAt = new Map(runs.flatMap((run, id) => (run.text ? [] : [[run.start, id] as const])))
  const spanOf = (id: number, parent: Parent): Element => {
    const run = runs[id]
    // A run that cannot be replaced gets another attribute, so a page that looks for MAIL_RUN does
    // not open it to typing.
    const attrs = [{ name: run?.isPlain ? MAIL_RUN : 'data-fixed', value: String(id) }]
    const span: Element = {
      ...{
        nodeName: 'span',
        tagName: 'span',
        attrs,
        namespaceURI: htmlNames.NS.HTML,
        childNodes: [],
        parentNode: parent,
      },
    }
    // Shows the text as `mailInlineRuns` gives it, so text that comes back untouched equals
    // `run.text` and is not taken for an edit.
    if (run?.text) span.childNodes.push({ nodeName: '#text', value: run.text, parentNode: span })
    return span
  }
  const rebuild = (parent: Parent): void => {
    parent.childNodes = parent.childNodes.flatMap((node): DefaultTreeAdapterTypes.ChildNode[] => {
      const id = idAt.get(node.sourceCodeLocation?.startOffset ?? -1)
      // A `br` becomes a span that holds a line end, so it can be edited like other text. When
      // only reading there are no ids, and text and breaks stay as they are.
      const isRun = isText(node) || node.nodeName === 'br'
      if (isRun && id !== undefined) return [spanOf(id, parent)]
      if (isText(node)) return [node]
      // Comments and the doctype go here too. The namespace matters because SVG has elements with
      // the same names, such as `a` and `style`.
      if (!isElement(node) || !KEPT.has(node.tagName) || node.namespaceURI !== htmlNames.NS.HTML) return []
      node.attrs = node.attrs.flatMap(({ name, value }) => {
        if (!KEPT_ATTRIBUTES.has(name)) return []
        if (name === 'style') return [{ name, value: cleanCss(value) }]
        // The link keeps its text and loses its address. That goes for relative addresses too.
        if (name === 'href' && !/^(?:https?|mailto):/i.test(value)) return []
        if (name === 'src') return pictureAttributes(value, loadsPictures)
        return [{ name, value }]
      })
      if (node.tagName === 'style') {
        node.childNodes = node.childNodes.filter(isText)
        for (const text of node.childNodes) (text as Text).value = cleanCss((text as Text).value)
        return [node]
      }
      // The children come first. A span added before that would go through the attribute filter,
      // which does not know MAIL_RUN, and would lose its id.
      rebuild(node)
      const emptyId = emptyAt.get(node.sourceCodeLocation?.startTag?.endOffset ?? -1)
      // Deleting tells that the id was still open, so a run is placed once; those left over go to
      // the body below.
      if (emptyId !== undefined && emptyAt.delete(node.sourceCodeLocation?.startTag?.endOffset ?? -1))
        node.childNodes.push(spanOf(emptyId, node))
      return [node]
    })
  }
  rebuild(document)
  const root = document.childNodes.find((node) => node.nodeName === 'html') as Element | undefined
  const body = root?.childNodes.find((node) => node.nodeName === 'body') as Element | undefined
  // Empty runs that sit behind no start tag, such as the one of a mail without text that ends in
  // other markup, still need a span to be written in.
  if (body) for (const id of emptyAt.values()) body.childNodes.push(spanOf(id, body))
  return serialize(document)
}
