import { basenameRemotePath } from 'tamber-shared/remote-path'
import { CHAT_QUOTE_MARKER_LINE, CHAT_QUOTE_SOURCE_PREFIX, type ChatQuote } from './chat-quotes'

const isLine = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) > 0

/** The last line that a quote covers; a range that makes no sense ends where it begins. */
function endLineOf(startLine: number, endLine: number | undefined): number {
  return isLine(endLine) && endLine >= startLine ? endLine : startLine
}

function sourceOf({ sourcePath, startLine, endLine }: ChatQuote): string | null {
  if (!sourcePath) return null
  if (!isLine(startLine)) return sourcePath
  const end = endLineOf(startLine, endLine)
  return `${sourcePath}#L${startLine}${end === startLine ? '' : `-L${end}`}`
}

/** A quote as it travels in a text: Markdown readers show a blockquote, and the phone finds it again by its marker. */
export function formatQuoteForSend(quote: ChatQuote): string {
  const lines = quote.text.replace(/^\n+|\n+$/g, '').split('\n')
  const source = sourceOf(quote)
  if (source) lines.push(CHAT_QUOTE_SOURCE_PREFIX + source)
  return [CHAT_QUOTE_MARKER_LINE, ...lines.map((line) => (line === '' ? '>' : `> ${line}`))].join('\n')
}

/** The text without the lines that only the phone reads. */
export function stripChatQuoteMarkerLines(text: string): string {
  if (!text.includes(CHAT_QUOTE_MARKER_LINE)) return text
  return text
    .split('\n')
    .filter((line) => line.trimStart() !== CHAT_QUOTE_MARKER_LINE)
    .join('\n')
}

/** A message that begins with quotes. */
export function formatQuotesForSend(quotes: readonly ChatQuote[], text: string): string {
  return quotes.length === 0 ? text : [...quotes.map(formatQuoteForSend), text].join('\n\n').trimEnd()
}

export function quoteSourceLineRangeLabel({ startLine, endLine }: ChatQuote): string | null {
  if (!isLine(startLine)) return null
  const end = endLineOf(startLine, endLine)
  return `L${startLine}${end === startLine ? '' : `-L${end}`}`
}

/** Where a quote was taken from: the file and its lines. */
export function quoteSourceDisplayLabel(quote: ChatQuote): string | null {
  if (!quote.sourcePath) return null
  const lines = quoteSourceLineRangeLabel(quote)
  return (basenameRemotePath(quote.sourcePath) || quote.sourcePath) + (lines ? `:${lines}` : '')
}
