/** Tells addresses that a tool reports from those that only stand in code which it printed. */

export const FILE_URL = /zqt-file:\/\/[^\s"<>\\)]+/g
const QUOTES = '"\'`'
/** How far before a literal its context is looked for. */
const CONTEXT_LENGTH = 1_000

interface SourceToken {
  kind: 'string' | 'comment'
  start: number
  /** The index after it. */
  end: number
  delimiter: string
  closed: boolean
}
export interface SourceRange {
  start: number
  end: number
}

/** The string literals and comments of a text that may be source code. */
export function sourceContextTokens(text: string): SourceToken[] {
  const tokens: SourceToken[] = []
  const fileUrl = new RegExp(FILE_URL.source, 'y')
  let at = 0
  const take = (kind: SourceToken['kind'], end: number, closed: boolean, delimiter = '') => {
    tokens.push({ kind, start: at, end, delimiter, closed })
    at = end
  }
  while (at < text.length) {
    const char = text[at] as string
    if (char === 'z') {
      fileUrl.lastIndex = at
      at = fileUrl.test(text) ? fileUrl.lastIndex : at + 1
    } else if (QUOTES.includes(char)) {
      const delimiter = char !== '`' && text.startsWith(char.repeat(3), at) ? char.repeat(3) : char
      const close = closingQuote(text, at + delimiter.length, delimiter)
      take('string', close < 0 ? text.length : close + delimiter.length, close >= 0, delimiter)
    } else if (char !== '/') at += 1
    else if (text[at + 1] === '*') {
      const close = text.indexOf('*/', at + 2)
      take('comment', close < 0 ? text.length : close + 2, close >= 0)
    } else if (text[at + 1] === '/' && text[at - 1] !== ':' && text[at - 1] !== '/') {
      let end = at + 2
      while (end < text.length && text[end] !== '\n' && text[end] !== '\r') end += 1
      take('comment', end, true)
    } else at += 1
  }
  return tokens
}

function closingQuote(text: string, start: number, delimiter: string): number {
  for (let at = start; at < text.length; at += 1) {
    if (text[at] === '\\') at += 1
    else if (text.startsWith(delimiter, at)) return at
  }
  return -1
}

/** The text with blanks for its comments; every other character keeps its place. */
export function withoutSourceComments(text: string): string {
  let result = ''
  let at = 0
  for (const { kind, start, end } of sourceContextTokens(text)) {
    if (kind !== 'comment') continue
    result += text.slice(at, start) + text.slice(start, end).replace(/[^\r\n]/g, ' ')
    at = end
  }
  return result + text.slice(at)
}

const STRING_PREFIX = /(?:(?<![\w$])(?:[rubf]|br|rb|fr|rf)|\$@?|@\$?)$/i
const withoutStringPrefix = (before: string, quote: string) =>
  (quote === '`' ? before : before.replace(STRING_PREFIX, '')).trimEnd()

const CODE_BEFORE = /(?:[=[(,?]|=>|&&|\|\||(?<![\w$])return)$/
const OBJECT_KEY_BEFORE = /[{,]\s*(?:[A-Za-z0-9_$]+|["'`][^"'`]+["'`])\s*:$/

/** A ":" that belongs to a "?" of the same statement. */
function closesConditional(before: string): boolean {
  if (!before.endsWith(':')) return false
  for (let at = before.length - 2; at >= 0; at -= 1) {
    const char = before[at]
    if (char === '?') return true
    if (char === ';') return false
    if (char === '\n' && !/[ \t]/.test(before[at + 1] as string)) return false
  }
  return false
}

function standsInCode(text: string, quoteAt: number, delimiter: string, end: number): boolean {
  const quote = delimiter[0] as string
  const before = withoutStringPrefix(text.slice(Math.max(0, quoteAt - CONTEXT_LENGTH), quoteAt), quote)
  if (CODE_BEFORE.test(before) || closesConditional(before) || OBJECT_KEY_BEFORE.test(before)) return true
  if (!text.startsWith(delimiter, end)) return false
  return /^\s*;/.test(text.slice(end + delimiter.length, end + delimiter.length + CONTEXT_LENGTH))
}

/** Whether a span right behind a quote is a literal of code: assigned, passed, returned or listed. */
export function looksLikeQuotedSourceLiteral(text: string, start: number, end: number): boolean {
  const quote = text[start - 1]
  return quote !== undefined && QUOTES.includes(quote) && standsInCode(text, start - 1, quote, end)
}

/** The string literals that belong to code, from the opening to the closing quote. */
export function quotedSourceRanges(text: string): SourceRange[] {
  const ranges: SourceRange[] = []
  let previous: (SourceToken & { isCode: boolean }) | null = null
  for (const token of sourceContextTokens(text)) {
    if (token.kind !== 'string') continue
    const { start, delimiter, closed } = token
    const end = closed ? token.end - delimiter.length : token.end
    const between: string | null =
      previous && withoutStringPrefix(text.slice(previous.end, start), delimiter[0] as string).trim()
    const isCode: boolean =
      previous && (between === ',' || between === '+') ? previous.isCode : standsInCode(text, start, delimiter, end)
    if (isCode) ranges.push({ start, end })
    previous = { ...token, isCode }
  }
  return ranges
}
