/*
 * Keeps a whole file as one string with two offsets into it, and writes the file after each edit.
 * Insertions, deletions, cut and paste go through `type`, which replaces the selection and saves.
 * Drawing, clicks and arrow keys each lay the text out anew with `lines`, wrapping at the width of
 * the last `draw`, so that they agree on where a row begins. Offsets count UTF-16 units, while
 * clicks and steps to the left or right land on grapheme borders.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { createCanvas, type SKRSContext2D } from '@napi-rs/canvas'
import { type App, type Keys, type Point, SANS } from './app.ts'

const FONT = `16px ${SANS}`
const LINE = 26
const MARGIN = 12
const graphemes = new Intl.Segmenter(undefined, { granularity: 'grapheme' })
/**
 * A context of its own lets clicks and keys measure text outside `draw`; its font has to equal the
 * one drawn with, or caret and wraps would drift from the letters.
 */
const measure = createCanvas(1, 1).getContext('2d')
measure.font = FONT

/**
 * A row on the screen, from start up to but not including end. A newline belongs to no row:
 * 'ab\ncd' gives 0 to 2 and 3 to 5, while at a soft wrap one row's end is the next one's start.
 */
interface Line {
  start: number
  end: number
}

/** Writes what is typed into a file, letter by letter. */
export class TextEditor implements App {
  readonly name = 'Text Editor'
  readonly title: string
  private readonly file: string
  private readonly clipboard: { text: string }
  private text: string
  private caret: number
  /**
   * The end of the selection that stays put while the caret moves; when both are equal, nothing is
   * selected.
   */
  private anchor: number
  private width = 400
  private scrolled = 0

  constructor(title: string, file: string, clipboard: { text: string }) {
    this.title = title
    this.file = file
    this.clipboard = clipboard
    this.text = this.read()
    this.caret = this.text.length
    this.anchor = this.caret
  }

  draw(context: SKRSContext2D, width: number, height: number, isFocused: boolean): void {
    this.width = width
    const [from, to] = this.selection()
    context.fillStyle = '#ffffff'
    context.fillRect(0, 0, width, height)
    context.font = FONT
    context.textBaseline = 'middle'
    const lines = this.lines()
    for (const [at, { start, end }] of lines.entries()) {
      const y = MARGIN + at * LINE - this.scrolled
      if (y < -LINE || y > height) continue
      const x = (place: number) => MARGIN + measure.measureText(this.text.slice(start, place)).width
      if (from < to && from <= end && to >= start) {
        context.fillStyle = '#bcd8f2'
        const left = x(Math.max(from, start))
        context.fillRect(left, y, x(Math.min(to, end)) - left, LINE)
      }
      context.fillStyle = '#262626'
      context.fillText(this.text.slice(start, end), MARGIN, y + LINE / 2)
      if (isFocused && from === to && at === this.lineOf(lines, this.caret)) {
        context.fillStyle = '#2879be'
        context.fillRect(x(this.caret), y + 3, 2, LINE - 6)
      }
    }
  }

  press(at: Point): void {
    this.caret = this.placeAt(at)
    this.anchor = this.caret
  }
  drag(at: Point): void {
    this.caret = this.placeAt(at)
  }
  scroll(dy: number): void {
    this.scrolled = Math.max(0, Math.min(this.scrolled + dy, (this.lines().length - 1) * LINE))
  }

  type(text: string): void {
    const [from, to] = this.selection()
    this.text = this.text.slice(0, from) + text + this.text.slice(to)
    this.caret = from + text.length
    this.anchor = this.caret
    this.save()
  }

  key(code: string, { shift, command }: Keys): void {
    const [from, to] = this.selection()
    if (command) {
      if (code === 'KeyA') [this.anchor, this.caret] = [0, this.text.length]
      if ((code === 'KeyC' || code === 'KeyX') && from < to) this.clipboard.text = this.text.slice(from, to)
      if (code === 'KeyX' && from < to) this.type('')
      if (code === 'KeyV') this.type(this.clipboard.text)
    } else if (code === 'Backspace' || code === 'Delete') {
      // With nothing selected, the anchor steps over one grapheme so that `type('')` removes it.
      // At the edge of the text it stays, and nothing is removed.
      if (from === to) this.anchor = code === 'Backspace' ? this.before(this.caret) : this.after(this.caret)
      this.type('')
    } else this.move(code, shift)
  }

  private move(code: string, extends_: boolean): void {
    const lines = this.lines()
    const line = this.lineOf(lines, this.caret)
    const { start, end } = lines[line] as Line
    const beside = (by: number) => {
      const other = lines[line + by]
      // Keeps the column, held to the end of a shorter row: from column 8 to a row of 3 the caret
      // lands at 3. Beyond the first or last row it stays where it is.
      return other ? Math.min(other.end, other.start + this.caret - start) : this.caret
    }
    const places: Record<string, () => number> = {
      ArrowLeft: () => this.before(this.caret),
      ArrowRight: () => this.after(this.caret),
      ArrowUp: () => beside(-1),
      ArrowDown: () => beside(1),
      Home: () => start,
      End: () => end,
    }
    const place = places[code]
    if (!place) return
    this.caret = place()
    if (!extends_) this.anchor = this.caret
  }

  private selection(): [number, number] {
    return this.caret < this.anchor ? [this.caret, this.anchor] : [this.anchor, this.caret]
  }
  private before(place: number): number {
    return [...graphemes.segment(this.text.slice(0, place))].at(-1)?.index ?? 0
  }
  private after(place: number): number {
    const [next] = graphemes.segment(this.text.slice(place))
    return place + (next?.segment.length ?? 0)
  }

  private lines(): Line[] {
    const room = this.width - 2 * MARGIN
    const lines: Line[] = []
    let start = 0
    for (const paragraph of this.text.split('\n')) {
      const end = start + paragraph.length
      let from = start
      for (const { segment, index } of graphemes.segment(paragraph)) {
        const place = start + index
        // The first grapheme of a row stays even if it is wider than the room; otherwise a narrow
        // window would yield empty rows.
        if (place === from || measure.measureText(this.text.slice(from, place + segment.length)).width <= room) continue
        lines.push({ start: from, end: place })
        from = place
      }
      lines.push({ start: from, end })
      start = end + 1
    }
    return lines
  }
  private lineOf(lines: Line[], place: number): number {
    // At a soft wrap two rows touch the same offset, and the later one gets the caret.
    return lines.findLastIndex(({ start }) => start <= place)
  }
  private placeAt({ x, y }: Point): number {
    const lines = this.lines()
    const at = Math.floor((y - MARGIN + this.scrolled) / LINE)
    const { start, end } = lines[Math.max(0, Math.min(at, lines.length - 1))] as Line
    for (const { segment, index } of graphemes.segment(this.text.slice(start, end))) {
      // This is the width before the grapheme, so the border lies at its middle. With a first
      // letter 10 wide, x = 16 gives its start (12 + 5 > 16), and x = 18 goes on to the next.
      const middle = measure.measureText(this.text.slice(start, start + index)).width
      if (MARGIN + middle + measure.measureText(segment).width / 2 > x) return start + index
    }
    return end
  }

  private read(): string {
    try {
      return readFileSync(this.file, 'utf8')
    } catch {
      // A missing or unreadable file opens as empty text.
      return ''
    }
  }
  private save(): void {
    mkdirSync(dirname(this.file), { recursive: true })
    writeFileSync(this.file, this.text)
  }
}
