/** A passage that the user quoted, with its place in a file when it came from one. */
export interface ChatQuote {
  text: string
  /**
   * Holds the whole source text when that does not end in a usable line range.
   */
  sourcePath?: string
  /**
   * Set together with endLine by quoteOf: both are at least 1, and endLine is never the smaller.
   */
  startLine?: number
  endLine?: number
}
export type ChatQuoteSegment = { kind: 'text'; text: string } | { kind: 'quote'; quote: ChatQuote }

export const CHAT_QUOTE_MARKER_LINE = '> <!-- zephyn-composer-quote -->'
export const CHAT_QUOTE_SOURCE_PREFIX = '— source: '

/** Cuts a sent text into what was typed and what was quoted. */
export function parseChatQuoteSegments(text: string): ChatQuoteSegment[] {
  // A marker line holds '> ' itself, so marked texts always go on to the full parse.
  if (!text.includes('> ')) return text === '' ? [] : [{ kind: 'text', text }]
  const lines = text.split('\n')
  const segments: ChatQuoteSegment[] = []
  let pending: string[] = []
  // Older texts have no marker lines; there the quotes stand at the start.
  let isLegacy = !text.includes(CHAT_QUOTE_MARKER_LINE)
  const flush = (beforeQuote: boolean) => {
    const typed = typedText(pending, segments.at(-1)?.kind === 'quote', beforeQuote)
    if (typed !== '') segments.push({ kind: 'text', text: typed })
    pending = []
  }
  let at = 0
  while (at < lines.length) {
    const line = lines[at] as string
    const isMarked = line.trimStart() === CHAT_QUOTE_MARKER_LINE
    if (!isMarked && !(isLegacy && line.startsWith('> '))) {
      // Blank lines may stand between legacy quotes, but the first typed line ends them: a later
      // '> ' line is then typed text.
      if (line !== '') isLegacy = false
      pending.push(line)
      at += 1
      continue
    }
    flush(true)
    // A marked quote may be indented; its lines must repeat the marker's exact indent, and the
    // first that does not ends the quote.
    const indent = isMarked ? line.slice(0, line.length - line.trimStart().length) : ''
    if (isMarked) at += 1
    const quoted: string[] = []
    for (; at < lines.length; at += 1) {
      const next = lines[at] as string
      if (next.startsWith(`${indent}> `)) quoted.push(next.slice(indent.length + 2))
      else if (next === `${indent}>`) quoted.push('')
      else break
    }
    segments.push({ kind: 'quote', quote: quoteOf(quoted) })
  }
  flush(false)
  return segments
}

/** Without the blank lines that only set quotes apart. */
function typedText(lines: string[], afterQuote: boolean, beforeQuote: boolean): string {
  // One line break belongs to the neighbouring quote. A single blank line between two quotes gives
  // 1 - 1 = 0 breaks, so flush adds no segment; three give two breaks.
  if (lines.every((line) => line === ''))
    return '\n'.repeat(Math.max(0, lines.length - (afterQuote || beforeQuote ? 1 : 0)))
  // At most one blank line is taken off each side; further ones were typed and stay.
  const start = afterQuote && lines[0] === '' ? 1 : 0
  const end = beforeQuote && lines.at(-1) === '' ? -1 : undefined
  return lines.slice(start, end).join('\n')
}

function quoteOf(lines: string[]): ChatQuote {
  const last = lines.at(-1) ?? ''
  // A lone source line has no passage above it, so it stays the quoted text.
  if (lines.length < 2 || !last.startsWith(CHAT_QUOTE_SOURCE_PREFIX)) return { text: lines.join('\n') }
  const source = last.slice(CHAT_QUOTE_SOURCE_PREFIX.length)
  const text = lines.slice(0, -1).join('\n')
  const [, path, first, second] = /^(.+)#L(\d+)(?:-L(\d+))?$/.exec(source) ?? []
  const startLine = Number(first)
  if (!path || !(startLine > 0) || Number(second ?? first) <= 0) return { text, sourcePath: source }
  // 'a.ts#L3-L9' gives 3 and 9, 'a.ts#L3' gives 3 and 3, and the reversed 'a.ts#L9-L3' gives 9 and
  // 9.
  return { text, sourcePath: path, startLine, endLine: Math.max(startLine, Number(second ?? first)) }
}

/** What was typed, with at least a blank line where a quote stood. */
export function joinChatQuoteTextSegments(segments: readonly ChatQuoteSegment[]): string {
  let joined: string | null = null
  for (const segment of segments) {
    if (segment.kind !== 'text') continue
    if (joined === null) {
      joined = segment.text
      continue
    }
    // Breaks on both sides of the seam count towards the two needed: 'a\n' and 'b' have one, so
    // one more is added.
    const breaks = (/\n{1,2}$/.exec(joined)?.[0].length ?? 0) + (/^\n{1,2}/.exec(segment.text)?.[0].length ?? 0)
    joined += '\n'.repeat(Math.max(0, 2 - breaks)) + segment.text
  }
  return joined ?? ''
}

/** The quotes with which a text begins, and what comes after them. */
export function parseLeadingBlockquotes(body: string): { quotes: ChatQuote[]; body: string } {
  if (!body.startsWith('> ')) return { quotes: [], body }
  const lines = body.split('\n')
  const quotes: ChatQuote[] = []
  let quoted: string[] = []
  let isMarked = false
  const close = () => {
    if (quoted.length > 0) quotes.push(quoteOf(quoted))
    quoted = []
    isMarked = false
  }
  let at = 0
  for (; at < lines.length; at += 1) {
    const line = lines[at] as string
    // Tested before the '> ' case, which would match it too. Once a quote has begun, the same line
    // counts as quoted text.
    if (line === CHAT_QUOTE_MARKER_LINE && quoted.length === 0 && !isMarked) isMarked = true
    else if (line.startsWith('> ')) quoted.push(line.slice(2))
    else if (line === '>') quoted.push('')
    else if (line === '' && quoted.length > 0 && lines[at + 1]?.startsWith('> ')) close()
    else break
  }
  // The last quote has no blank line and next quote behind it to close it.
  close()
  return { quotes, body: lines.slice(at).join('\n').replace(/^\n+/, '') }
}
