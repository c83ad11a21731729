/*
 * Turns one piece of text into inlines in a single walk from left to right. At each step the
 * parser takes whichever comes first, a link or picture offered by the candidates or a marker
 * character, and collects the results as pieces with the plain text between them. Code, formulas
 * and escapes are settled on the spot, but runs of emphasis are only noted with their ability to
 * open or close. They are paired at the end, when all pieces are known. Lookups of closing marks
 * are remembered, so many unclosed beginnings do not cause repeated searches.
 */
import { emphasisRun, type InlinePiece, resolveEmphasis } from './emphasis'
import { InlineCandidates } from './inline-candidates'
import type { MobileMarkdownInline } from './markdown-model'

/** Without one of these a text is plain. */
const SPECIAL = /[\\`*_~$<[]|:\/\/|\//
const MARKER = /[\\`*_~$<]/g
const PUNCTUATION = /[!-/:-@[-`{-~]/
const WORD = /[\p{L}\p{N}]/u
/**
 * Sticky, like the pattern below: it matches only at lastIndex, which must be set before each use.
 * Blanks after the tag belong to the match, so "a<br> b" becomes "a", a line break and "b".
 */
const LINE_BREAK_TAG = /<br\s*\/?>[ \t]*/iy
const AUTOLINK = /<(https?:\/\/[^\s<>]+)>/y

/** The inlines of one piece of text. */
export function parseMobileMarkdownInlines(text: string, startsInsideHtmlComment = false): MobileMarkdownInline[] {
  if (!text) return []
  // A slash counts as special too, because a bare file path can become a link.
  if (!SPECIAL.test(text)) return [{ type: 'text', text }]
  return new InlineParser(text, startsInsideHtmlComment).parse()
}

class InlineParser {
  private readonly text: string
  private readonly candidates: InlineCandidates
  private readonly pieces: InlinePiece[] = []
  /**
   * Filled at the first backtick, so texts without code do not pay for it.
   */
  private codeEnds: Map<number, number> | null = null
  private readonly missingClosers = new Set<string>()

  constructor(text: string, startsInsideHtmlComment: boolean) {
    this.text = text
    this.candidates = new InlineCandidates(text, startsInsideHtmlComment)
  }

  parse(): MobileMarkdownInline[] {
    const { text, pieces } = this
    let at = 0
    let plainFrom = 0
    // Stores the plain text gathered since the last piece. It has to run before a new piece is
    // pushed, or the order would be wrong.
    const flush = (end: number) => {
      if (end > plainFrom) pieces.push(text.slice(plainFrom, end))
    }
    while (at < text.length) {
      const candidate = this.candidates.next(at)
      MARKER.lastIndex = at
      const marker = MARKER.exec(text)?.index ?? text.length
      // A candidate wins a tie, so an "img" tag is not taken for a lone "<". A marker further left
      // wins instead: in a code span around "[a](b)" the backtick comes first, and the walk goes
      // on behind the whole span.
      if (candidate && candidate.index <= marker) {
        flush(candidate.index)
        pieces.push(candidate.inline)
        at = plainFrom = candidate.end
        continue
      }
      if (marker === text.length) break
      const end = this.read(marker, flush)
      // Plain characters move only "at". As "plainFrom" stays, they join the next flush.
      if (end > 0) at = plainFrom = end
      else at = marker - end
    }
    flush(text.length)
    return resolveEmphasis(pieces)
  }

  /** Takes what stands at a marker and gives its end, or the negative count of characters that are plain text. */
  private read(at: number, flush: (end: number) => void): number {
    const { text, pieces } = this
    switch (text[at]) {
      case '\\':
        if (text[at + 1] === '\n') {
          flush(at)
          // Drops the backslash but not the line break, which starts the next plain text.
          return at + 1
        }
        // Before a letter, as in "C:\dir", the backslash is an ordinary character.
        if (!PUNCTUATION.test(text[at + 1] ?? '')) return -1
        if (text[at + 1] === '(' || text[at + 1] === '[') {
          const formulaEnd = this.readDelimitedFormula(at, flush)
          if (formulaEnd > 0) return formulaEnd
        }
        flush(at)
        // Pushed as text and stepped over, so an escaped "*" or "$" is never read as a marker.
        pieces.push(text.charAt(at + 1))
        return at + 2
      case '`':
        return this.readCode(at, flush)
      case '$':
        return this.readFormula(at, flush)
      case '<': {
        LINE_BREAK_TAG.lastIndex = AUTOLINK.lastIndex = at
        const lineBreak = LINE_BREAK_TAG.exec(text)
        const link = lineBreak ? null : AUTOLINK.exec(text)
        if (!lineBreak && !link) return -1
        flush(at)
        const url = link?.[1]
        pieces.push(url ? { type: 'link', text: url, url } : '\n')
        return at + ((lineBreak ?? link) as RegExpExecArray)[0].length
      }
      default:
        return this.readEmphasis(at, flush)
    }
  }

  private runLength(at: number): number {
    let end = at + 1
    while (this.text[end] === this.text[at]) end++
    return end - at
  }

  private readCode(at: number, flush: (end: number) => void): number {
    const { text } = this
    this.codeEnds ??= codeSpanEnds(text)
    const length = this.runLength(at)
    const close = this.codeEnds.get(at)
    // The whole run is skipped. Going on by one character would try its rest as a shorter run.
    if (close === undefined) return -length
    flush(at)
    let code = text.slice(at + length, close).replaceAll('\n', ' ')
    // One blank on each side is padding that lets code begin or end with a backtick. Code of
    // nothing but blanks keeps them.
    if (code.length > 2 && code.startsWith(' ') && code.endsWith(' ') && code.trim()) code = code.slice(1, -1)
    this.pieces.push({ type: 'code', text: code })
    return close + length
  }

  /** "\\(x\\)" where the text had to keep its lines; elsewhere it was rewritten before. */
  private readDelimitedFormula(at: number, flush: (end: number) => void): number {
    const { text } = this
    const closer = text[at + 1] === '(' ? '\\)' : '\\]'
    // A closer not found from here on cannot turn up from a later place either, so one failed
    // search is enough for the whole text.
    if (this.missingClosers.has(closer)) return -1
    const close = text.indexOf(closer, at + 2)
    if (close < 0) this.missingClosers.add(closer)
    const formula = text.slice(at + 2, close).trim()
    if (close < 0 || !formula) return -1
    flush(at)
    this.pieces.push({ type: 'math', text: formula })
    return close + 2
  }

  /** "$x$" or "$$x$$". Amounts such as "$5 and $10" are no formula. */
  private readFormula(at: number, flush: (end: number) => void): number {
    const { text } = this
    const length = this.runLength(at)
    if (length > 2) return -length
    let close = text.indexOf('$', at + length)
    if (length === 1) {
      // The next "$" decides: in "$5 or $x$" the first one is an amount.
      while (text[close - 1] === '\\') close = text.indexOf('$', close + 1)
      const isFormula = close > at + 1 && !/\s/.test(text.charAt(at + 1) + text.charAt(close - 1))
      // In "from $5 to $10" the next "$" follows a blank, so the first is an amount. In "$5-$10"
      // the digit after the second "$" tells the same.
      if (!isFormula || /[0-9$]/.test(text.charAt(close + 1))) return -1
    } else if (close < 0 || text[close + 1] !== '$') return -length
    const formula = text.slice(at + length, close).trim()
    if (!formula) return -length
    flush(at)
    this.pieces.push({ type: 'math', text: formula })
    return close + length
  }

  private readEmphasis(at: number, flush: (end: number) => void): number {
    const { text } = this
    const marker = text.charAt(at)
    const length = this.runLength(at)
    if (marker === '~' && length !== 2) return -length
    const before = text.charAt(at - 1)
    const after = text.charAt(at + length)
    // Also next to punctuation: in Chinese a word follows "**：**" without a blank.
    let canOpen = after !== '' && !/\s/.test(after)
    let canClose = before !== '' && !/\s/.test(before)
    if (marker === '_') {
      // Within "snake_case" there are word characters on both sides, so the underscore can neither
      // open nor close. A star has no such rule.
      canOpen &&= !WORD.test(before)
      canClose &&= !WORD.test(after)
    }
    if (!canOpen && !canClose) return -length
    flush(at)
    // Nothing is paired yet, since whether this run finds a partner depends on what follows.
    this.pieces.push(emphasisRun(marker, length, canOpen, canClose))
    return at + length
  }
}

/** For each run of backticks where the next run of the same length starts. */
function codeSpanEnds(text: string): Map<number, number> {
  const runs = Array.from(text.matchAll(/`+/g), (run) => ({ at: run.index, length: run[0].length }))
  const nextOfLength = new Map<number, number>()
  const ends = new Map<number, number>()
  // Going backwards, the map holds the nearest later run of each length, so one pass is enough.
  // With runs of length 1, 2 and 1 at 0, 2 and 5, only 0 gets an end, namely 5.
  for (const { at, length } of runs.reverse()) {
    const next = nextOfLength.get(length)
    if (next !== undefined) ends.set(at, next)
    nextOfLength.set(length, at)
  }
  return ends
}
