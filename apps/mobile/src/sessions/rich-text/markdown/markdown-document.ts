import { additionTo } from '@/lib/grown-text'
import { BlockScanner, type ResumePoint, type ScannedBlocks } from './markdown-blocks'
import type {
  MobileMarkdownBlock,
  MobileMarkdownCheckpoint,
  MobileMarkdownDocument,
  MobileMarkdownParseOptions,
  MobileMarkdownRange,
} from './markdown-model'
import { normalizeMathDelimiters, normalizeMathFrom } from './math-delimiters'

const withUnixLines = (text: string) => (text.includes('\r') ? text.replaceAll('\r\n', '\n') : text)

const TEXT_START: ResumePoint = {
  charOffset: 0,
  lineIndex: 0,
  blockCount: 0,
  isFirm: true,
  inComment: false,
  fence: null,
}

export function parseMobileMarkdownDocument(
  text: string,
  options: MobileMarkdownParseOptions = {},
): MobileMarkdownDocument {
  const { preserveLineCount = false, previous } = options
  const source = options.sourceIsNormalized ? text : normalizeMathDelimiters(withUnixLines(text), { preserveLineCount })
  const start: ResumePoint = {
    ...TEXT_START,
    charOffset: options.charOffset ?? 0,
    lineIndex: options.lineOffset ?? 0,
    blockCount: options.blockIndexOffset ?? 0,
  }
  const scanned = new BlockScanner(source, start, {
    withSrcLine: preserveLineCount,
    ...(previous && { previous }),
  }).scan()
  return documentOf(source, scanned)
}

export const parseMobileMarkdown = (text: string, options?: MobileMarkdownParseOptions): MobileMarkdownBlock[] =>
  parseMobileMarkdownDocument(text, options).blocks

function documentOf(source: string, scanned: ScannedBlocks): MobileMarkdownDocument {
  const { blocks, ranges, checkpoints, reusedInlineLength } = scanned
  return {
    source,
    blocks,
    ranges,
    checkpoints,
    incremental: false,
    reusedBlockCount: 0,
    parsedSourceUtf16Length: source.length,
    reusedInlineUtf16Length: reusedInlineLength,
  }
}

/** What the next, longer text goes on from. Every part of it is short, however long the text has become. */
interface GrowingText {
  /** The text as it was given. */
  given: string
  /** No line break and no formula had to be written differently so far. */
  isParsedAsGiven: boolean
  /** What followed the last point up to which formulas are settled: as given, and as parsed. */
  openGiven: string
  openSource: string
  settledSource: string
  fence: string | null
  settledDelimiters: Delimiters
  hasOpenFormula: boolean
  resume: ResumePoint
  /** The source from there on. */
  resumeText: string
}

const growing = new WeakMap<MobileMarkdownDocument, GrowingText>()

/** The document of a text that grows: blocks that are finished stay the same objects. */
export function parseMobileMarkdownIncremental(
  text: string,
  previous?: MobileMarkdownDocument | null,
): MobileMarkdownDocument {
  const given = previous ? growing.get(previous)?.given : undefined
  const addition = given === undefined ? null : additionTo(given, text)
  if (!previous || addition === null) return parseGrowing(text)
  return appendMobileMarkdown(previous, addition, text)
}

/** Whether the end of the last code block, diagram or formula has not come yet. */
export const endsInOpenBlock = (document: MobileMarkdownDocument): boolean => !!growing.get(document)?.resume.fence

function parseGrowing(text: string): MobileMarkdownDocument {
  const unix = withUnixLines(text)
  const { text: source, settled } = normalizeMathFrom(unix, null)
  const scanned = new BlockScanner(source, TEXT_START, {}).scan()
  const document = documentOf(source, scanned)
  growing.set(document, {
    given: text,
    isParsedAsGiven: source === text,
    openGiven: text.slice(givenLineStart(text, unix, settled.source)),
    openSource: source.slice(settled.result),
    settledSource: source.slice(0, settled.result),
    fence: settled.fence,
    settledDelimiters: lastDelimiters(source.slice(0, settled.result), 0, NO_DELIMITERS),
    hasOpenFormula: hasOpenFormula(lastDelimiters(source, 0, NO_DELIMITERS)),
    resume: scanned.resume,
    resumeText: source.slice(scanned.resume.charOffset),
  })
  return document
}

/** The document of the previous text with something added. What it costs follows what was added, not what stands before. */
export function appendMobileMarkdown(
  previous: MobileMarkdownDocument,
  addition: string,
  whole?: string,
): MobileMarkdownDocument {
  const state = growing.get(previous)
  if (!state) return parseGrowing(whole ?? previous.source + addition)
  if (!addition) return previous
  const openGiven = state.openGiven + addition
  const unix = withUnixLines(openGiven)
  const { text: openSource, settled } = normalizeMathFrom(unix, state.fence)
  const given = whole ?? state.given + addition
  const isParsedAsGiven = state.isParsedAsGiven && openSource === openGiven

  const settledAt = state.settledSource.length
  const source = isParsedAsGiven ? given : state.settledSource + openSource
  let { resume } = state
  let resumeText: string
  if (openSource.startsWith(state.openSource)) {
    resumeText = state.resumeText + openSource.slice(state.openSource.length)
  } else if (resume.charOffset < settledAt || (resume.charOffset === settledAt && resume.isFirm)) {
    // A formula was closed: the text behind the settled point reads differently now.
    resumeText = state.resumeText.slice(0, settledAt - resume.charOffset) + openSource
  } else {
    resume = { ...TEXT_START, ...checkpointBefore(previous, settledAt) }
    resumeText = source.slice(resume.charOffset)
  }

  const scanned = new BlockScanner(resumeText, resume, { previous }).scan()
  const { blockCount } = resume
  let checkpointCount = previous.checkpoints.length
  while ((previous.checkpoints[checkpointCount - 1]?.charOffset ?? -1) >= resume.charOffset) checkpointCount--

  const delimiters = lastDelimiters(openSource, settledAt, state.settledDelimiters)
  const isOpen = hasOpenFormula(delimiters)
  // With a formula still open everything counts as parsed anew, although blocks that it cannot reach are taken over.
  const countsAsReused = !isOpen && !state.hasOpenFormula && resume.charOffset > 0
  const document: MobileMarkdownDocument = {
    source,
    blocks: withTail(previous.blocks, blockCount, scanned.blocks, () => false),
    ranges: withTail(previous.ranges, blockCount, scanned.ranges, isSameRange),
    checkpoints: withTail(previous.checkpoints, checkpointCount, scanned.checkpoints, isSameCheckpoint),
    incremental: countsAsReused,
    reusedBlockCount: countsAsReused ? blockCount : 0,
    parsedSourceUtf16Length: countsAsReused ? resumeText.length : source.length,
    reusedInlineUtf16Length: scanned.reusedInlineLength,
  }
  growing.set(document, {
    given,
    isParsedAsGiven,
    openGiven: openGiven.slice(givenLineStart(openGiven, unix, settled.source)),
    openSource: openSource.slice(settled.result),
    settledSource: state.settledSource + openSource.slice(0, settled.result),
    fence: settled.fence,
    settledDelimiters: lastDelimiters(openSource.slice(0, settled.result), settledAt, state.settledDelimiters),
    hasOpenFormula: isOpen,
    resume: scanned.resume,
    resumeText: resumeText.slice(scanned.resume.charOffset - resume.charOffset),
  })
  return document
}

/** The first items with new ones behind them: the same list when nothing changed, since the lists of a long text are long. */
function withTail<Item>(
  items: Item[],
  count: number,
  tail: Item[],
  isSame: (one: Item, other: Item) => boolean,
): Item[] {
  const isSameLength = items.length === count + tail.length
  if (isSameLength && tail.every((item, index) => isSame(item, items[count + index] as Item))) return items
  // Copied once: a list that grows item by item is moved again. Nothing takes thousands of arguments.
  return tail.length < 1_000 ? items.toSpliced(count, items.length, ...tail) : items.slice(0, count).concat(tail)
}

const isSameRange = (one: MobileMarkdownRange, other: MobileMarkdownRange) =>
  one.startLine === other.startLine && one.endLineExclusive === other.endLineExclusive

const isSameCheckpoint = (one: MobileMarkdownCheckpoint, other: MobileMarkdownCheckpoint) =>
  one.charOffset === other.charOffset && one.lineIndex === other.lineIndex && one.blockCount === other.blockCount

/** The last checkpoint before the start of a line: its own line, too, is out of reach of what changed. */
function checkpointBefore(document: MobileMarkdownDocument, lineStart: number): MobileMarkdownCheckpoint {
  const { checkpoints } = document
  for (let index = checkpoints.length - 1; index > 0; index--) {
    const checkpoint = checkpoints[index] as MobileMarkdownCheckpoint
    if (checkpoint.charOffset < lineStart) return checkpoint
  }
  return { charOffset: 0, lineIndex: 0, blockCount: 0 }
}

/** Where the line that starts at an offset of the text with Unix line ends starts in the text as given. */
function givenLineStart(given: string, unix: string, offset: number): number {
  if (given.length === unix.length) return offset
  let start = 0
  for (let at = unix.indexOf('\n'); at >= 0 && at < offset; at = unix.indexOf('\n', at + 1)) {
    start = given.indexOf('\n', start) + 1
  }
  return start
}

/** Where the last "\(", "\)", "\[" and "\]" stand. */
type Delimiters = readonly [number, number, number, number]
const NO_DELIMITERS: Delimiters = [-1, -1, -1, -1]

function lastDelimiters(text: string, offset: number, before: Delimiters): Delimiters {
  if (!text.includes('\\')) return before
  const last = (delimiter: string, earlier: number) => {
    const at = text.lastIndexOf(delimiter)
    return at < 0 ? earlier : offset + at
  }
  return [last('\\(', before[0]), last('\\)', before[1]), last('\\[', before[2]), last('\\]', before[3])]
}

const hasOpenFormula = ([round, roundEnd, square, squareEnd]: Delimiters) => round > roundEnd || square > squareEnd
