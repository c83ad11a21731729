/*
 * Cuts a sent text into tokens and gives back the text that they show. Ranges for pastes and slash
 * commands are offsets into the whole text; when quotes split that text into segments, each text
 * segment is located first and the ranges are shifted to count from its start. Tokens are gathered
 * through one helper, so neighbouring texts end up as one token.
 */
import { slashCommandDisplayLabel } from 'tamber-shared/composer'
import { formatQuoteForSend } from '../quotes/chat-quote-format'
import type { ChatQuote, ChatQuoteSegment } from '../quotes/chat-quotes'
import type { SentPastedTextRange, SentTextRange } from './sent-text-ranges'

/** A sent text, cut where something stands that is shown as one piece. */
export type SentInlineToken =
  | { kind: 'text'; text: string }
  | { kind: 'pasted'; text: string; display: string }
  | { kind: 'slash'; text: string }
  | { kind: 'quote'; quote: ChatQuote }

/**
 * Joins a text to a text before it and drops an empty text that follows anything else, so callers
 * can add the gaps between ranges without checking them.
 */
function add(tokens: SentInlineToken[], token: SentInlineToken): void {
  const last = tokens.at(-1)
  if (token.kind === 'text' && last?.kind === 'text')
    tokens[tokens.length - 1] = { ...last, text: last.text + token.text }
  else if (token.kind !== 'text' || token.text !== '') tokens.push(token)
}

export function buildSentInlineTokens(
  text: string,
  pasted: readonly SentPastedTextRange[] = [],
  slash: readonly SentTextRange[] = [],
): SentInlineToken[] {
  const ranges: (SentTextRange & { display?: string })[] = [...pasted, ...slash]
  // Of two ranges with the same start the shorter comes first and is kept; the longer then starts
  // before `at` and is skipped.
  ranges.sort((a, b) => a.start - b.start || a.end - b.end)
  const tokens: SentInlineToken[] = []
  let at = 0
  for (const { start, end, display } of ranges) {
    // A range that overlaps an earlier one, runs past the text or is empty is passed over, and its
    // characters stay plain text.
    if (start < at || end > text.length || end <= start) continue
    add(tokens, { kind: 'text', text: text.slice(at, start) })
    const covered = text.slice(start, end)
    // Only pasted ranges carry a display, so its absence marks a slash command.
    add(tokens, display === undefined ? { kind: 'slash', text: covered } : { kind: 'pasted', text: covered, display })
    at = end
  }
  add(tokens, { kind: 'text', text: text.slice(at) })
  return tokens
}

/** The ranges that lie wholly in a stretch, counted from its start. */
export function projectSentRanges<Range extends SentTextRange>(
  ranges: readonly Range[],
  offset: number | null,
  length: number,
): Range[] {
  if (offset === null) return []
  // With offset 10 and length 8, a range from 12 to 16 becomes 2 to 6; one from 16 to 20 crosses
  // the end and is left out.
  return ranges
    .filter(({ start, end }) => start >= offset && end <= offset + length)
    .map((range) => ({ ...range, start: range.start - offset, end: range.end - offset }))
}

/**
 * Searches for the segments one after another, each from the end of the last one found. Quotes are
 * searched for in their sent form too, so that a text which also occurs inside a quote is not
 * found there. Their own entry is null, as is that of a segment that is not found, which leaves
 * the search position unchanged.
 */
export function locateChatQuoteTextSegmentStarts(
  text: string,
  segments: readonly ChatQuoteSegment[],
): (number | null)[] {
  let from = 0
  return segments.map((segment) => {
    const sought = segment.kind === 'text' ? segment.text : formatQuoteForSend(segment.quote)
    const at = text.indexOf(sought, from)
    if (at < 0) return null
    from = at + sought.length
    return segment.kind === 'text' ? at : null
  })
}

export function buildVisibleSentInlineTokens(
  text: string,
  segments: readonly ChatQuoteSegment[],
  pasted: readonly SentPastedTextRange[] = [],
  slash: readonly SentTextRange[] = [],
): SentInlineToken[] {
  if (segments.length === 0) return buildSentInlineTokens(text, pasted, slash)
  const starts = locateChatQuoteTextSegmentStarts(text, segments)
  const tokens: SentInlineToken[] = []
  for (const [at, segment] of segments.entries()) {
    if (segment.kind === 'quote') add(tokens, segment)
    else {
      // Where the segment was not located the start is null, so no range applies and it stays
      // plain text.
      const within = <Range extends SentTextRange>(ranges: readonly Range[]) =>
        projectSentRanges(ranges, starts[at] ?? null, segment.text.length)
      for (const token of buildSentInlineTokens(segment.text, within(pasted), within(slash))) add(tokens, token)
    }
  }
  return tokens
}

/** What stands in the tokens, as plain text: a quote has lines of its own. */
export function sentInlineTokensDisplayText(tokens: readonly SentInlineToken[]): string {
  let shown = ''
  for (const token of tokens) {
    if (token.kind === 'pasted') shown += token.display
    else if (token.kind === 'slash') shown += slashCommandDisplayLabel(token.text)
    else if (token.kind === 'text') shown += token.text
    else
      shown += `${shown === '' || shown.endsWith('\n') ? '' : '\n'}${token.quote.text}${token.quote.text.endsWith('\n') ? '' : '\n'}`
  }
  return shown.trimEnd()
}
