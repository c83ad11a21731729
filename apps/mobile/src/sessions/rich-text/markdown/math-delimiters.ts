/**
 * Rewrites backslash math delimiters as dollar ones in Markdown that may still be growing, and
 * reports how far the result is final. normalizeMathFrom walks the lines and parts fenced code,
 * copied as it stands, from prose, which goes to rewriteProse. That sets code spans apart and
 * hands the stretches between them to transformMathInText. Both note what they found in one list
 * of spans, from which settledPoint derives the resume point. To go on, a caller passes the text
 * from settled.source with settled.fence, and puts the new result after the first settled.result
 * characters of the old one.
 */
const FENCE = /^ {0,3}(`{3,}|~{3,})/
const REFERENCE_DEFINITION = /^ {0,3}\[[^\]\r\n]*\]:.*$/gm
/**
 * Has no g flag, so test() keeps no position from one call to the next.
 */
const DELIMITER = /\\[([]/

export interface MathDelimiterOptions {
  preserveLineCount?: boolean
}

/** A point in a text up to which more text changes nothing of the result. */
export interface SettledMath {
  /** Where it lies in the text given, always at the start of a line. */
  source: number
  /** Where it lies in the result. */
  result: number
  /** The marker of the code block that is open there. */
  fence: string | null
}

/** Writes "\(x\)" as "$x$" and "\[x\]" as a "$$" block, outside code and link addresses. */
export function normalizeMathDelimiters(text: string, options?: MathDelimiterOptions): string {
  return DELIMITER.test(text) ? normalizeMathFrom(text, null, options?.preserveLineCount === true).text : text
}

/** The same for a text that goes on from a settled point, with the next such point. */
export function normalizeMathFrom(
  text: string,
  openFence: string | null,
  preserveLineCount = false,
): { text: string; settled: SettledMath } {
  let result = ''
  let fence = openFence
  let settled: SettledMath = { source: 0, result: 0, fence }
  let proseFrom = 0
  let at = 0
  // Prose is rewritten in one piece up to the next fence or the end, so a formula or code span may
  // run over several lines. An empty stretch leaves the settled point alone.
  const flush = (end: number) => {
    if (end <= proseFrom) return
    const prose = rewriteProse(text.slice(proseFrom, end), preserveLineCount)
    settled = { source: proseFrom + prose.settledSource, result: result.length + prose.settledResult, fence: null }
    result += prose.text
  }
  for (;;) {
    if (fence) {
      // Code is copied whole, up to the line that closes it.
      const closing = closingLine(text, at, fence)
      const lineStart = closing < 0 ? Math.max(at, text.lastIndexOf('\n') + 1) : closing
      const newline = text.indexOf('\n', lineStart)
      settled = { source: lineStart, result: result.length + lineStart - proseFrom, fence }
      // A closing line without its line end can still change, as when "```" becomes "```x", so the
      // settled point stays before it with the block open.
      if (newline < 0) break
      at = newline + 1
      result += text.slice(proseFrom, at)
      proseFrom = at
      fence = null
      settled = { source: at, result: result.length, fence }
    }
    const newline = text.indexOf('\n', at)
    const end = newline < 0 ? text.length : newline + 1
    // Only a blank, a backtick or a tilde can begin a match of FENCE, so other lines need no
    // slice.
    const first = text.charCodeAt(at)
    const canBeFence = first === 0x20 || first === 0x60 || first === 0x7e
    const run = canBeFence ? FENCE.exec(text.slice(at, end))?.[1] : undefined
    if (run) {
      flush(at)
      proseFrom = at
      // The fence ends the prose before it for good, so the settled point moves up to this line,
      // even past a formula left open in that prose.
      settled = { source: at, result: result.length, fence: null }
      if (newline < 0) {
        result += text.slice(at)
        return { text: result, settled }
      }
      fence = run
    }
    if (newline < 0) break
    at = end
  }
  if (fence) return { text: result + text.slice(proseFrom), settled }
  flush(text.length)
  return { text: result, settled }
}

function closingLine(text: string, from: number, marker: string): number {
  for (let found = text.indexOf(marker, from); found >= 0; ) {
    const start = Math.max(from, text.lastIndexOf('\n', found) + 1)
    const newline = text.indexOf('\n', found)
    const line = text.slice(start, newline < 0 ? text.length : newline)
    const run = FENCE.exec(line)?.[1]
    // The closing run has the same character, is at least as long and stands alone: "````" closes
    // "```", but "```ts" does not.
    if (run?.startsWith(marker) && line.trim() === run) return start
    if (newline < 0) break
    found = text.indexOf(marker, newline)
  }
  return -1
}

interface Rewritten {
  text: string
  settledSource: number
  settledResult: number
}

/** A part of the text that was taken as one: nothing may be cut within it. */
interface Span {
  start: number
  end: number
  /** By how much it grew. */
  growth: number
}

function rewriteProse(block: string, preserveLineCount: boolean): Rewritten {
  const spans: Span[] = []
  // Lengths of backtick runs that have no partner further on. A later run of such a length has
  // none either, so it is not searched for again.
  const unmatched = new Set<number>()
  let result = ''
  let cut = 0
  let open = block.length
  const rewrite = (end: number) => {
    const math = transformMathInText(block.slice(cut, end), preserveLineCount, cut, spans)
    result += math.text
    return math.open
  }
  let at = block.indexOf('`')
  while (at >= 0) {
    const runEnd = endOfRun(block, at)
    const length = runEnd - at
    const close = unmatched.has(length) ? -1 : nextRun(block, runEnd, length)
    // What this stretch leaves open is not counted: the backticks ahead end it, so later text
    // cannot close a formula in it.
    rewrite(at)
    if (close < 0) {
      unmatched.add(length)
      // Later text may bring the partner of this run and turn what follows into code, so nothing
      // from here on is settled.
      open = Math.min(open, at)
    }
    cut = close < 0 ? runEnd : close + length
    if (close >= 0) spans.push({ start: at, end: cut, growth: 0 })
    result += block.slice(at, cut)
    at = block.indexOf('`', cut)
  }
  open = Math.min(open, rewrite(block.length))
  return { text: result, ...settledPoint(block, open, spans) }
}

function endOfRun(text: string, from: number): number {
  let end = from
  while (text.charCodeAt(end) === 0x60) end++
  return end
}

function nextRun(text: string, from: number, length: number): number {
  for (let at = text.indexOf('`', from); at >= 0; ) {
    const end = endOfRun(text, at)
    if (end - at === length) return at
    at = text.indexOf('`', end)
  }
  return -1
}

/** The last start of a line before what is still open, and not within a formula or code. */
function settledPoint(block: string, open: number, spans: readonly Span[]): Omit<Rewritten, 'text'> {
  let source = block.lastIndexOf('\n', open - 1) + 1
  let index = spans.length - 1
  // The spans are in order and do not overlap. One that crosses the line start moves it back to
  // the line where the span begins, and that line may in turn cut an earlier span, so the walk
  // goes on.
  for (; index >= 0; index--) {
    const span = spans[index] as Span
    if (span.end <= source) break
    if (span.start < source) source = span.start > 0 ? block.lastIndexOf('\n', span.start - 1) + 1 : 0
  }
  let settledResult = source
  // Each span before the point shifts its place in the result by the span's growth.
  for (; index >= 0; index--) settledResult += (spans[index] as Span).growth
  return { settledSource: source, settledResult }
}

function transformMathInText(
  text: string,
  preserveLineCount: boolean,
  offset: number,
  spans: Span[],
): { text: string; open: number } {
  const none = offset + text.length
  if (!DELIMITER.test(text)) return { text, open: none }
  const ranges = text.includes('](') || text.includes(']:') ? findLinkDestinationRanges(text) : []
  let range = 0
  let output = ''
  let copied = 0
  let open = none
  const unclosed = { '(': false, '[': false }
  for (let at = text.indexOf('\\'); at >= 0 && at < text.length - 1; ) {
    const opener = text[at + 1]
    // Steps over the escaped character too, so in "\\(" the second backslash opens nothing.
    let next = at + 2
    if (opener === '(' || opener === '[') {
      while (range < ranges.length && (ranges[range] as Range).end <= at) range++
      const link = ranges[range]
      if (link && link.start <= at) next = link.end
      else if (!unclosed[opener]) {
        const close = findCloser(text, next, opener === '(' ? ')' : ']')
        if (close < 0) {
          // After one failed search, later openers of this kind in the stretch must fail as well.
          // The first of them marks where the open text begins.
          unclosed[opener] = true
          open = Math.min(open, offset + at)
        } else if (close > next) {
          const content = text.slice(next, close)
          // A display block adds lines and trimming can remove them, so these stay as written when
          // lines must be kept. An inline formula on one line is still rewritten.
          const keeps = preserveLineCount && (opener === '[' || content.includes('\n'))
          next = close + 2
          const formula = opener === '(' ? `$${content.trim()}$` : `\n\n$$\n${content.trim()}\n$$\n\n`
          if (!keeps) {
            output += text.slice(copied, at) + formula
            copied = next
          }
          // A formula left as written is noted too, since no cut may fall within it. "\[x\]" goes
          // from 5 to 11 characters, a growth of 6, while "\(x\)" becomes "$x$", a growth of -2.
          spans.push({ start: offset + at, end: offset + next, growth: keeps ? 0 : formula.length - (next - at) })
        }
      }
    }
    at = text.indexOf('\\', next)
  }
  return { text: output + text.slice(copied), open }
}

function findCloser(text: string, from: number, closer: string): number {
  for (let at = text.indexOf('\\', from); at >= 0; at = text.indexOf('\\', at + 2)) {
    if (text[at + 1] === closer) return at
  }
  return -1
}

interface Range {
  start: number
  end: number
}

function findLinkDestinationRanges(text: string): Range[] {
  const ranges: Range[] = []
  for (let found = text.indexOf(']('); found >= 0; ) {
    // Brackets may nest: in "](a(b)c)" the depth goes 1, 2, 1, 0, so the range ends after the last
    // one. Escaped brackets do not count, and a line end before depth 0 gives no range.
    let depth = 1
    let at = found + 2
    for (; at < text.length && depth > 0; at++) {
      const character = text[at]
      if (character === '\n') break
      if (character === '\\') at++
      else if (character === '(') depth++
      else if (character === ')') depth--
    }
    if (depth === 0) ranges.push({ start: found, end: at })
    found = text.indexOf('](', Math.max(found + 2, at))
  }
  for (const line of text.matchAll(REFERENCE_DEFINITION)) {
    ranges.push({ start: line.index, end: line.index + line[0].length })
  }
  // The caller's index into the ranges only moves forward, so links and definitions must be in one
  // order by start.
  return ranges.sort((one, other) => one.start - other.start)
}
