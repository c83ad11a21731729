/*
 * Splits Markdown text into blocks in one forward pass, from the beginning or from the resume
 * point of an earlier parse. Outside fences and tables a line is tried as blank, then as a block
 * start, then as a table header; what remains joins the open prose, which becomes a block only
 * when something ends it. Other blocks first flush that prose, or take it over as an underlined
 * title does, so blocks stay in text order. On the way the scanner records line starts where a
 * later parse can begin, and hands back the latest, with its comment and fence state, as `resume`.
 */
import { buildCodeBlock } from './code-blocks'
import { earlierBlock } from './earlier-block'
import { HtmlContext } from './html-comments'
import { closingLine, isRule, joinLines, unindented } from './line-shapes'
import { placeListItem } from './list-depth'
import { parseMobileMarkdownInlines } from './markdown-inlines'
import type {
  MobileMarkdownBlock,
  MobileMarkdownCheckpoint,
  MobileMarkdownDocument,
  MobileMarkdownRange,
} from './markdown-model'
import { startsTable, tableBlock } from './markdown-tables'
import { type Prose, proseBlock } from './prose-blocks'

/** A code block or formula whose end has not come yet. */
interface OpenFence {
  marker: string
  language: string
  indent: number
  startLine: number
  /** Its complete lines, or null before the first. */
  text: string | null
}

/** Where a parse can go on, and what it has to know of the lines before. */
export interface ResumePoint extends MobileMarkdownCheckpoint {
  /** The lines before end here whatever this line turns out to be. */
  isFirm: boolean
  inComment: boolean
  fence: OpenFence | null
}

export interface ScannedBlocks {
  blocks: MobileMarkdownBlock[]
  ranges: MobileMarkdownRange[]
  /**
   * Leaves out line starts inside an HTML comment, since a plain checkpoint cannot say that one is
   * open; `resume` can.
   */
  checkpoints: MobileMarkdownCheckpoint[]
  resume: ResumePoint
  reusedInlineLength: number
}

const FENCE = /^(`{2,}|~{3,})[ \t]*(.*)$/
const HEADING = /^(#{1,6})(?:[ \t]+|$)/
/**
 * The lookahead asks for a blank or the end behind the marker, so "-5" and "1.5" are no list
 * items.
 */
const LIST_MARKER = /^(?:[-*+]|[0-9]{1,9}[.)])(?=[ \t]|$)/
/**
 * Takes all leading ">" at once: "> > a" becomes "a", so nested quotes end up in one block.
 */
const QUOTE_MARKERS = /^(?:[ \t]*>)+ ?/

/** Goes once through the lines of a text and collects its blocks. */
export class BlockScanner {
  private readonly text: string
  private readonly start: ResumePoint
  private readonly withSrcLine: boolean
  private readonly previous: MobileMarkdownDocument | undefined
  private readonly result: Omit<ScannedBlocks, 'resume'>
  private resume: ResumePoint
  /**
   * Counts from the start of `text`, while `line` goes on from the index in the resume point.
   */
  private at = 0
  private line: number
  private isAtEnd = false
  private prose: Prose | null = null
  private inComment: boolean
  private nextBar = -1
  private nextComment = -1

  constructor(text: string, start: ResumePoint, options: { withSrcLine?: boolean; previous?: MobileMarkdownDocument }) {
    this.text = text
    this.start = start
    this.withSrcLine = options.withSrcLine === true
    this.previous = options.previous
    this.result = { blocks: [], ranges: [], checkpoints: [], reusedInlineLength: 0 }
    this.resume = start
    this.line = start.lineIndex
    this.inComment = start.inComment
  }

  scan(): ScannedBlocks {
    if (this.start.fence) this.readFence(this.start.fence)
    else this.addCheckpoint(this.start.isFirm)
    while (!this.isAtEnd) this.readLine()
    this.flushProse()
    return { ...this.result, resume: this.resume }
  }

  private lineEnd(): number {
    const newline = this.text.indexOf('\n', this.at)
    return newline < 0 ? this.text.length : newline
  }

  /**
   * After the last line `at` is `text.length + 1`, as if a newline followed, so `at - 1` is the
   * end of the line before in every case. A text "a\n" is not at its end after "a": an empty
   * second line is still read.
   */
  private advance(lineEnd: number): void {
    if (lineEnd === this.text.length) this.isAtEnd = true
    this.at = lineEnd + 1
    this.line++
  }

  private get blockIndex(): number {
    return this.start.blockCount + this.result.blocks.length
  }

  /** Marks the current line as one that a parse can start with. */
  private addCheckpoint(isFirm = true): void {
    if (this.isAtEnd) return
    const point = {
      charOffset: this.start.charOffset + this.at,
      lineIndex: this.line,
      blockCount: this.blockIndex,
    }
    // The first point at an offset stays: behind a blank line it is firm, and `closeProse` on the
    // next line must not replace it with one that is not. `start` is exempt, by identity, so that
    // a parse can record its own first line.
    if (this.resume !== this.start && this.resume.charOffset === point.charOffset) return
    this.resume = { ...point, isFirm, inComment: this.inComment, fence: null }
    if (!this.inComment) this.result.checkpoints.push(point)
  }

  private add(block: MobileMarkdownBlock, startLine: number, endLineExclusive: number): void {
    if (this.withSrcLine) block.srcLine = startLine
    this.result.blocks.push(block)
    this.result.ranges.push({ startLine, endLineExclusive })
  }

  private readLine(): void {
    const { text, at } = this
    const end = this.lineEnd()
    let first = at
    while (first < end && (text.charCodeAt(first) === 0x20 || text.charCodeAt(first) === 0x09)) first++
    // No later line can join the prose above a blank line, so the point behind it is firm.
    if (first === end || (first === end - 1 && text[first] === '\r')) {
      this.flushProse()
      this.advance(end)
      this.addCheckpoint()
      return
    }
    if (this.readBlockStart(first, end) || this.readTable(end)) return
    // Paragraphs and list items take in the plain lines that follow; a quote ends at the first
    // line without ">".
    if (this.prose?.kind === 'blockquote') this.closeProse(end)
    this.prose ??= { kind: 'paragraph', startLine: this.line, from: at }
    this.advance(end)
  }

  /** Takes the line when it begins a block of its own. */
  private readBlockStart(first: number, end: number): boolean {
    const { text } = this
    switch (text[first]) {
      case '`':
      case '~':
        return this.readFenceStart(first, end)
      case '$':
        return text[first + 1] === '$' && this.readFormula(first, end)
      case '=':
        return this.readUnderline(first, end)
      case '#':
        return this.readHeading(first, end)
      case '>':
        return this.readQuoteLine(end)
      case '*':
      case '-':
      case '_':
        // Tested before the list, or a rule such as "* * *" would become an item. A rule yields no
        // block; it only parts what stands around it.
        if (isRule(text, first, end)) {
          this.closeProse(end)
          this.advance(end)
          this.addCheckpoint()
          return true
        }
        return text[first] !== '_' && this.readListItem(first, end)
      case '+':
        return this.readListItem(first, end)
      default: {
        const code = text.charCodeAt(first)
        return code >= 0x30 && code <= 0x39 && this.readListItem(first, end)
      }
    }
  }

  /** Ends the text before this line. Only a complete line is sure to stay what it is. */
  private closeProse(lineEnd: number): void {
    // A last line "#" may still grow into "#tag", which belongs to the paragraph above. No point
    // is set there, so the next parse reads that paragraph again.
    this.flushProse()
    if (lineEnd < this.text.length) this.addCheckpoint(false)
  }

  private readFenceStart(first: number, end: number): boolean {
    const match = FENCE.exec(this.text.slice(first, end).trimEnd())
    if (!match) return false
    const [, marker = '', language = ''] = match
    // Backticks further on mean inline code in a text, as in "```a```".
    if (marker.startsWith('`') && language.includes('`')) return false
    // Two backticks open a block only when nothing follows them: "``" does, "``ts" does not.
    if (marker.length < 3 && language) return false
    this.closeProse(end)
    const fence = { marker, language, indent: first - this.at, startLine: this.line, text: null }
    this.advance(end)
    this.readFence(fence)
    return true
  }

  private readFormula(first: number, end: number): boolean {
    const line = this.text.slice(first, end).trim()
    // The first "$$" behind the opening one has to end the line: "$$x$$" finds it at 3, which is 5
    // - 2, while "$$x$$ y" finds it at 3 but would need 5.
    const isOneLine = line.length > 4 && line.indexOf('$$', 2) === line.length - 2
    if (line !== '$$' && !isOneLine) return false
    this.closeProse(end)
    const startLine = this.line
    this.advance(end)
    if (isOneLine) {
      this.add(
        { type: 'math', key: `math:${startLine}:${this.blockIndex}`, text: line.slice(2, -2).trim() },
        startLine,
        this.line,
      )
      this.addCheckpoint()
    } else this.readFence({ marker: '$$', language: '', indent: 0, startLine, text: null })
    return true
  }

  /** Reads on to the closing marker, or to the end of the text: then the next parse starts with the last line. */
  private readFence(fence: OpenFence): void {
    const { text, at: from } = this
    let contentEnd = from
    // When the opening line is the last one there is no content yet, and `resume` stays where it
    // was, since the language may still grow.
    if (!this.isAtEnd) {
      const closing = closingLine(text, from, fence.marker)
      const lineStart = closing < 0 ? Math.max(from, text.lastIndexOf('\n') + 1) : closing
      // `at` jumps over the content, so its lines have to be counted here to keep `line` right.
      for (let at = text.indexOf('\n', from); at >= 0 && at < lineStart; at = text.indexOf('\n', at + 1)) this.line++
      this.at = lineStart
      const lineEnd = this.lineEnd()
      // Even a closing marker is unsettled while no newline follows, as more characters could turn
      // the line into content. The next parse therefore starts with this line, and gets the
      // complete lines before it in `fence.text` instead of reading them again.
      if (lineEnd === text.length) {
        // Here `null` means that no line is complete, whereas an empty string is one blank line.
        const complete = lineStart > from ? unindented(text.slice(from, lineStart - 1), fence.indent) : null
        this.resume = {
          charOffset: this.start.charOffset + lineStart,
          lineIndex: this.line,
          blockCount: this.blockIndex,
          isFirm: true,
          inComment: this.inComment,
          fence: { ...fence, text: joinLines(fence.text, complete) },
        }
      }
      // A last line with nothing on it has not begun yet.
      contentEnd = closing < 0 && lineEnd > lineStart ? lineEnd + 1 : lineStart
      this.advance(lineEnd)
    }
    // `contentEnd` lies one behind the content: for "a\nb" it is 4 and the slice ends at 3, for
    // "a\n" it is 2 and the slice is "a".
    const rest = contentEnd > from ? unindented(text.slice(from, contentEnd - 1), fence.indent) : null
    const content = joinLines(fence.text, rest) ?? ''
    const { startLine, language, marker } = fence
    const block: MobileMarkdownBlock =
      marker === '$$'
        ? { type: 'math', key: `math:${startLine}:${this.blockIndex}`, text: content.trim() }
        : buildCodeBlock({ language, markerLength: marker.length, text: content, startLine }, this.blockIndex)
    this.add(block, startLine, this.line)
    // Does nothing at the end of the text, so a resume point with the fence still open stays in
    // place.
    this.addCheckpoint()
  }

  private readHeading(first: number, end: number): boolean {
    const line = this.text.slice(first, end).trim()
    const marker = HEADING.exec(line)
    if (!marker) return false
    this.closeProse(end)
    const startLine = this.line
    // A closing run of "#" goes only when a blank or nothing stands before it: "# a ##" gives "a",
    // "# C#" keeps "C#".
    const content = line
      .slice(marker[0].length)
      .replace(/(?:^|(?<=[ \t]))#+$/, '')
      .trim()
    // Has to come after `closeProse`, which may change `inComment`.
    const inlines = parseMobileMarkdownInlines(content, this.inComment)
    this.advance(end)
    this.add(
      { type: 'heading', key: `heading:${startLine}:${this.blockIndex}`, level: (marker[1] as string).length, inlines },
      startLine,
      this.line,
    )
    this.addCheckpoint()
    return true
  }

  /** A line of "=" makes the text above it a title. */
  private readUnderline(first: number, end: number): boolean {
    const { prose, line: underline } = this
    if (prose?.kind !== 'paragraph' || !/^={2,}\s*$/.test(this.text.slice(first, end))) return false
    // Taken over rather than flushed, or the same text would also appear as a paragraph.
    this.prose = null
    const inlines = parseMobileMarkdownInlines(this.text.slice(prose.from, this.at - 1).trim(), this.inComment)
    this.advance(end)
    const key = `heading:${prose.startLine}:${this.blockIndex}`
    this.add({ type: 'heading', key, level: 1, inlines }, prose.startLine, underline + 1)
    this.addCheckpoint()
    return true
  }

  private readQuoteLine(end: number): boolean {
    if (this.prose?.kind !== 'blockquote') {
      this.closeProse(end)
      this.prose = { kind: 'blockquote', startLine: this.line, from: this.at, lines: [] }
    }
    this.prose.lines?.push(this.text.slice(this.at, end).replace(QUOTE_MARKERS, ''))
    this.advance(end)
    return true
  }

  private readListItem(first: number, end: number): boolean {
    // The longest marker has 10 characters, as "123456789." does. The cut leaves room for the one
    // behind it, which the lookahead needs, without copying a long line.
    const marker = LIST_MARKER.exec(this.text.slice(first, Math.min(end, first + 12)))?.[0]
    if (!marker) return false
    if (this.prose?.kind === 'paragraph') {
      // "…in the year\n2024. It was" is no list, nor is a lone "-" below a text.
      const isOrdered = marker.length > 1
      if (isOrdered && Number.parseInt(marker, 10) !== 1) return false
      if (!this.text.slice(first + marker.length, end).trim()) return false
    }
    this.closeProse(end)
    // A tab counts as four columns wherever it stands: "\t- a" has an indent of 4, " \t- a" one of
    // 5.
    const indent = this.text.slice(this.at, first).replaceAll('\t', '    ').length
    this.prose = { kind: 'list_item', startLine: this.line, from: first + marker.length, marker, indent }
    this.advance(end)
    return true
  }

  private hasBar(end: number): boolean {
    // Searches again only once the scan has passed the last hit, and not at all after a miss,
    // which is kept as infinity. Otherwise a text with few bars would be searched to its end for
    // line after line.
    if (this.nextBar < this.at) {
      const bar = this.text.indexOf('|', this.at)
      this.nextBar = bar < 0 ? Number.POSITIVE_INFINITY : bar
    }
    return this.nextBar < end
  }

  private readTable(end: number): boolean {
    const { text, previous } = this
    // A table needs a second line below its header, so a last line is prose for now.
    if (end === text.length || !this.hasBar(end)) return false
    const secondEnd = text.indexOf('\n', end + 1)
    const header = text.slice(this.at, end)
    const isLastLine = secondEnd < 0
    if (!startsTable(header, text.slice(end + 1, isLastLine ? text.length : secondEnd))) return false
    // Below a paragraph "7. a | b" is the header of a table; a parse that starts there would take it for a list.
    const isBelowParagraph = this.prose?.kind === 'paragraph'
    this.flushProse()
    // While the second line is the last one it can still grow into something that makes no table,
    // and then the header belongs to the text above.
    if (!isLastLine && !isBelowParagraph) this.addCheckpoint(false)
    const startLine = this.line
    this.advance(end)
    this.advance(isLastLine ? text.length : secondEnd)
    const lines: string[] = []
    while (!this.isAtEnd) {
      const lineEnd = this.lineEnd()
      // A line with a bar is a row whatever it begins with; a blank line has none and ends the
      // table.
      if (!this.hasBar(lineEnd)) break
      lines.push(text.slice(this.at, lineEnd))
      this.advance(lineEnd)
    }
    const key = `table:${startLine}:${this.blockIndex}`
    this.add(
      tableBlock(key, [header, ...lines], earlierBlock(previous, startLine), this.inComment),
      startLine,
      this.line,
    )
    // The line below is out of the table for sure only when it is complete: until then a bar can
    // still arrive and make it a row.
    if (!this.isAtEnd && this.lineEnd() < text.length) this.addCheckpoint(false)
    return true
  }

  private flushProse(): void {
    const { prose, inComment } = this
    if (!prose) return
    this.prose = null
    // At this point `at` is the start of the line that ends the prose, so `at - 1` cuts off the
    // newline before it. Quote lines are joined from their stripped copies instead.
    const source = (prose.lines?.join('\n') ?? this.text.slice(prose.from, this.at - 1)).trim()
    // The block is parsed with the state at its start, the local `inComment`, while the field
    // moves on to the state behind it.
    if (this.mentionsComment(prose.from)) this.inComment = new HtmlContext(source, inComment).endsInComment
    const place = { endLine: this.line, blockIndex: this.blockIndex, inComment }
    const { block, reusedLength = 0 } = proseBlock(prose, source, place, this.previous)
    this.result.reusedInlineLength += reusedLength
    // Indexes count over the whole document. With a `blockCount` of 40, index 38 asks for item -2
    // of the new blocks, finds nothing and falls back to the previous document.
    if (block.type === 'list_item') {
      const earlier = (index: number) =>
        this.result.blocks[index - this.start.blockCount] ?? this.previous?.blocks[index]
      placeListItem(block, prose.indent ?? 0, this.blockIndex, earlier)
    }
    this.add(block, prose.startLine, this.line)
  }

  private mentionsComment(from: number): boolean {
    // Inside a comment the source has to be looked at in any case, as the end may be in it.
    if (this.inComment) return true
    if (this.nextComment < from) {
      const open = this.text.indexOf('<!--', from)
      this.nextComment = open < 0 ? Number.POSITIVE_INFINITY : open
    }
    return this.nextComment < this.at
  }
}
