/*
 * Finds links and pictures in one text and hands them out in order, with the offsets they cover.
 * Up to four readers are set up, depending on what the text contains: for Markdown brackets, HTML
 * image tags, bare addresses and bare file paths. The nearest answer wins, and a reader is asked
 * again once the position has gone past its last answer, so positions must not go backwards
 * between calls. Pictures and bare paths are also checked against the HTML comments of the text.
 */
import { allDeepLinkSchemes } from '@/auth/brand-identity'
import { findBareFilePathMatch } from '../links/bare-file-paths'
import {
  BARE_HTTP_URL_RE_SOURCE,
  clipBareHttpAutolinkText,
  markdownWrapMarkerFromPrefix,
} from '../links/bare-web-links'
import { classifyChatPathLinkTarget } from '../links/chat-path-links'
import { HtmlContext } from './html-comments'
import type { MobileMarkdownImage, MobileMarkdownInline, MobileMarkdownLink } from './markdown-model'

/** A link or picture that a text holds from `index` up to `end`. */
export interface InlineCandidate {
  index: number
  end: number
  inline: MobileMarkdownInline
}

const IMAGE_SCHEME = /^(?:https?|zqt-image|zqt-file|zephyn-media):\/\//i
const MANAGED_VIDEO = /^zephyn-media:\/\/blobs\/[0-9a-f]{64}\.(?:mp4|webm|mov)$/
const TITLE = /[ \t](?:"(?:[^"\\\r\n]|\\.)*"|'(?:[^'\\\r\n]|\\.)*'|\([^()\r\n]*\))$/
const TRAILING_PUNCTUATION = ',.;:!?'

const deepLinks = allDeepLinkSchemes().join('|')
const LINK_TARGET = new RegExp(`^(?:https?|(?:${deepLinks})://(?:session|project)/)`)
/**
 * A project link directly followed by "(" or an apostrophe does not match at all: the lookahead
 * also bars the shorter matches that backtracking would try.
 */
const BARE_LINK = [
  BARE_HTTP_URL_RE_SOURCE,
  `(?:${deepLinks})://session/[\\w%~-]+(?:\\?[\\w%&=~.-]*[\\w%~-])?`,
  `(?:${deepLinks})://project/[\\w%~.!*-]+(?![\\w%~.!*('-])`,
].join('|')
/**
 * Kept as a source string because each search builds its own global pattern, so that no
 * `lastIndex` is carried from one search to another.
 */
const HTML_IMAGE = '<img(?=[\\s/>])[^<>]*>'
const HTML_TAG = /<\/?[A-Za-z][\w:.-]*(?:\s(?:[^<>"']|"[^"]*"|'[^']*')*)?\/?>/g

export const hasImageScheme = (url: string): boolean => IMAGE_SCHEME.test(url)

export const normalizeImageUrlScheme = (url: string): string =>
  url.replace(IMAGE_SCHEME, (scheme) => scheme.toLowerCase())

/** The address within the brackets of a link: without a title and without "<" and ">". */
export function parseLocalMarkdownDestination(destination: string): string {
  let target = destination.trim()
  // The title pattern is tried only when the last character could end a title. A title also needs
  // a blank before it, so "docs/f(x)" keeps its bracket while "a.md (x)" becomes "a.md".
  const last = target.at(-1)
  if (last === '"' || last === "'" || last === ')') target = target.replace(TITLE, '').trim()
  return target.startsWith('<') && target.endsWith('>') ? target.slice(1, -1).trim() : target
}

/** A bracket that closes what was opened within the address belongs to it. */
function withoutTrailingPunctuation(url: string): string {
  let end = url.length
  let surplus = 0
  for (const character of url) surplus += character === ')' ? 1 : character === '(' ? -1 : 0
  for (; end > 0; end--) {
    const last = url.charAt(end - 1)
    if (last === ')' && surplus > 0) surplus--
    else if (!TRAILING_PUNCTUATION.includes(last)) break
  }
  return url.slice(0, end)
}

/** Where the address that starts at `from` ends: before the ")" that no "(" of its own opens. */
function destinationEnd(text: string, from: number): number {
  // The bracketed form is accepted when ">" is directly followed by ")" on the same line.
  // Otherwise, as with a title after it, the bracket count below decides.
  if (text[from] === '<') {
    const close = text.indexOf('>', from)
    const line = text.indexOf('\n', from)
    if (close > from + 1 && text[close + 1] === ')' && (line < 0 || close < line)) return close + 1
  }
  // One level of brackets may stand in the address: in "a(b)c)" the depth goes 1, 0, -1, and the
  // last ")" is the end. A second level, a line break or an empty address gives -1.
  let depth = 0
  for (let at = from; at < text.length; at++) {
    const code = text.charCodeAt(at)
    if (code === 0x0a || code === 0x0d) return -1
    if (code === 0x28 && ++depth > 1) return -1
    if (code === 0x29 && --depth < 0) return at > from ? at : -1
  }
  return -1
}

/** A label is one text: "[`a.ts`](src/a.ts)" reads "a.ts". */
function plainLabel(label: string): string {
  // Peels one pair of equal markers per call, so nested ones come off from the outside in.
  const wrapped = /^(`+|\*{1,3}|__?|~~)(.+)\1$/s.exec(label)
  return wrapped ? plainLabel(wrapped[2] as string) : label
}

function linkTo(rawLabel: string, destination: string): MobileMarkdownLink | null {
  const label = plainLabel(rawLabel)
  const target = parseLocalMarkdownDestination(destination)
  if (MANAGED_VIDEO.test(target)) return { type: 'link', text: label, url: target, managedMediaKind: 'video' }
  // The first pattern accepts "http" without looking at what follows, so the second one makes sure
  // that "://" comes and that no blank stands after it.
  if (LINK_TARGET.test(target) && /:\/\/[^\s]+$/.test(target)) {
    return { type: 'link', text: label, url: withoutTrailingPunctuation(target) }
  }
  return target && classifyChatPathLinkTarget(target) ? { type: 'link', text: label, url: target } : null
}

function imageFrom(alt: string, destination: string): MobileMarkdownImage | null {
  const target = parseLocalMarkdownDestination(destination)
  if (IMAGE_SCHEME.test(target) && !/\s/.test(target)) {
    return { type: 'image', alt, url: normalizeImageUrlScheme(target) }
  }
  return classifyChatPathLinkTarget(target) ? { type: 'image', alt, url: target } : null
}

const ENTITIES: Record<string, string> = { amp: '&', quot: '"', '#39': "'", apos: "'", lt: '<', gt: '>' }
const ATTRIBUTE = /([A-Za-z_:][\w:.-]*)\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"'=<>`]+))/g

function imageFromTag(tag: string): MobileMarkdownImage | null {
  const attributes = new Map<string, string>()
  for (const [, name = '', double, single, bare] of tag.slice(4, -1).replace(/\/$/, '').matchAll(ATTRIBUTE)) {
    // Entities are decoded in one pass, so "&amp;lt;" gives "&lt;" and is not decoded a second
    // time.
    const value = (double ?? single ?? bare ?? '').replace(
      /&(amp|quot|#39|apos|lt|gt);/g,
      (_, entity) => ENTITIES[entity] ?? '',
    )
    attributes.set(name.toLowerCase(), value)
  }
  const url = attributes.get('src')?.trim() ?? ''
  // A tag needs an address with one of the image schemes. A relative path, which the Markdown form
  // may accept, gives no picture here.
  if (!IMAGE_SCHEME.test(url)) return null
  const image: MobileMarkdownImage = {
    type: 'image',
    alt: attributes.get('alt') ?? '',
    url: normalizeImageUrlScheme(url),
  }
  for (const side of ['width', 'height'] as const) {
    const length = attributes.get(side)
    // Sizes such as "50%" or "12px" are left out, and the picture then has no value for that side.
    if (length && /^[0-9]{1,4}$/.test(length)) image[side] = Number(length)
  }
  return image
}

/** "[[1]](https://…)" is how sources are cited: the one label that holds brackets. */
function citationStart(text: string, from: number, close: number): number | null {
  if (text[close - 1] !== ']') return null
  const open = text.lastIndexOf('[', close - 1) - 1
  return open >= from && text[open] === '[' && text.indexOf(']', open) === close - 1 ? open : null
}

type Reader = (from: number) => InlineCandidate | null

/** Finds the links and pictures of one text in their order. */
export class InlineCandidates {
  private readonly text: string
  private readonly html: HtmlContext
  /**
   * In `known`, undefined means not asked yet, while null means that nothing is left, and such a
   * reader is not asked again.
   */
  private readonly readers: { read: Reader; known?: InlineCandidate | null }[] = []
  private tags: number[] | null = null

  constructor(text: string, startsInComment: boolean) {
    this.text = text
    this.html = new HtmlContext(text, startsInComment)
    if (text.includes('](')) this.readers.push({ read: (from) => this.nextBracketForm(from) })
    if (/<img/i.test(text)) this.readers.push({ read: (from) => this.nextHtmlImage(from) })
    if (text.includes('://')) this.readers.push({ read: (from) => this.nextBareUrl(from) })
    if (/[\\/]/.test(text)) this.readers.push({ read: (from) => this.nextBarePath(from) })
  }

  /** The first one at or after the position; with equal starts the reader named first wins. */
  next(from: number): InlineCandidate | null {
    let first: InlineCandidate | null = null
    for (const reader of this.readers) {
      // An answer holds until the text has been read past it: every reader goes through the text once.
      if (reader.known === undefined || (reader.known && reader.known.index < from)) reader.known = reader.read(from)
      const candidate = reader.known
      if (candidate && (!first || candidate.index < first.index)) first = candidate
    }
    return first
  }

  /** "[label](address)" and "![alt](address)". Goes from "](" to "](", so that each address is looked at once. */
  private nextBracketForm(from: number): InlineCandidate | null {
    const { text } = this
    for (let close = text.indexOf('](', from); close >= 0; close = text.indexOf('](', close + 2)) {
      const labelFrom = Math.max(from, text.lastIndexOf(']', close - 1) + 1)
      const end = destinationEnd(text, close + 2)
      if (end < 0) continue
      const destination = text.slice(close + 2, end)
      // The first "![" after the previous "]" starts the picture, so text before it is not taken
      // into the alt text.
      const bang = text.slice(labelFrom, close).indexOf('![')
      if (bang >= 0 && this.html.allowsImages) {
        const index = labelFrom + bang
        const inline = this.html.isInComment(index) ? null : imageFrom(text.slice(index + 2, close), destination)
        if (inline) return this.withoutLinkAround({ index, end: end + 1, inline }, from)
      }
      const open = citationStart(text, from, close) ?? text.indexOf('[', labelFrom)
      // Skips an empty label, and a "[" that was found beyond this "](".
      if (open < 0 || open >= close - 1) continue
      const inline = linkTo(text.slice(open + 1, close), destination)
      // When "![alt](address)" gave no picture, a web or session address may still show as a link,
      // but a local path or managed video is passed over.
      const isPicture = text[open - 1] === '!' && inline && !LINK_TARGET.test(inline.url)
      if (inline && !isPicture) return { index: open, end: end + 1, inline }
    }
    return null
  }

  /** A picture that is itself a link, as in badges, shows as the picture. */
  private withoutLinkAround(image: InlineCandidate, from: number): InlineCandidate {
    // In "[![b](i)](l)" the picture covers 1 to 8 and the result 0 to 12, so the outer address is
    // swallowed with it. A picture right at `from` is left alone, because a "[" before it has
    // already been read past.
    if (image.index === from || this.text[image.index - 1] !== '[' || !this.text.startsWith('](', image.end))
      return image
    const end = destinationEnd(this.text, image.end + 2)
    return end < 0 ? image : { ...image, index: image.index - 1, end: end + 1 }
  }

  private nextHtmlImage(from: number): InlineCandidate | null {
    if (!this.html.allowsImages) return null
    const pattern = new RegExp(HTML_IMAGE, 'gi')
    pattern.lastIndex = from
    for (let match = pattern.exec(this.text); match; match = pattern.exec(this.text)) {
      // A tag within a comment or without a usable address is skipped, and the search goes on
      // behind it.
      const inline = this.html.isInComment(match.index) ? null : imageFromTag(match[0])
      if (inline) return { index: match.index, end: match.index + match[0].length, inline }
    }
    return null
  }

  private nextBareUrl(from: number): InlineCandidate | null {
    const pattern = new RegExp(BARE_LINK, 'g')
    pattern.lastIndex = from
    const match = pattern.exec(this.text)
    if (!match) return null
    const { index } = match
    // The two characters before the match may lie before `from`; they show whether the address
    // stands within emphasis markers.
    const prefix = this.text.slice(Math.max(0, index - 2), index)
    const marker = markdownWrapMarkerFromPrefix(prefix)
    const url = match[0].startsWith('http')
      ? clipBareHttpAutolinkText(match[0], {
          prefix,
          markdownWrapMarker: marker === '~' ? null : marker,
          cutPathBrackets: false,
        })
      : withoutTrailingPunctuation(match[0])
    // The end follows from the clipped address, so whatever was cut off stays in the text after
    // the link.
    return { index, end: index + url.length, inline: { type: 'link', text: url, url } }
  }

  private nextBarePath(from: number): InlineCandidate | null {
    let match = findBareFilePathMatch(this.text, from)
    while (match && (this.html.isInComment(match.index) || this.isInTag(match.index))) {
      // Continues behind the rejected path, so that each round moves forward.
      match = findBareFilePathMatch(this.text, match.end)
    }
    if (!match) return null
    const { index, end, value } = match
    return { index, end, inline: { type: 'link', text: value, url: value, bare: true } }
  }

  private isInTag(index: number): boolean {
    if (!this.text.includes('<')) return false
    // Starts and ends of the tags in turn, collected once per text at the first question.
    this.tags ??= Array.from(this.text.matchAll(HTML_TAG), (tag) => [tag.index, tag.index + tag[0].length]).flat()
    // Counts the boundaries at or before the index; an odd count means inside. With a tag from 3
    // to 8, index 5 counts one and is inside, index 8 counts two and is outside.
    let low = 0
    let high = this.tags.length
    while (low < high) {
      const middle = (low + high) >> 1
      if ((this.tags[middle] as number) <= index) low = middle + 1
      else high = middle
    }
    return low % 2 === 1
  }
}
