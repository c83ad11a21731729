/*
 * Breaks text into lines by estimated glyph widths from a fixed table, without asking the device
 * to measure anything. Widths are in parts of the font size and become points only when multiplied
 * by it. Runs of mixed style flow on from one another as positioned blocks, while text of one
 * style comes back as plain strings. Both ways break between characters, not between words.
 */
import { lineHeight as lineHeights, typeScale } from '@/theme/tokens'
import type { ShareTextBlock } from './shapes'

/** In parts of the font size, rather too wide than too narrow: no line may run over its bubble on any device. */
const WIDTHS: readonly (readonly [width: number, characters: string])[] = [
  [0.33, ' '],
  [1.05, '@'],
  [1, 'W%'],
  [0.9, 'Mm'],
  [0.82, 'CGOQw'],
  [0.75, 'ABDHKNRUVXY&'],
  [0.68, 'EFLPSTZ'],
  [0.62, '0123456789#?$+=<>^_~abdeghnopqu'],
  [0.55, 'Jckrsvxyz'],
  [0.4, '()[]{}ft*'],
  [0.36, '!"\',.:;`il|/\\-'],
]
const LAST_NARROW = 127
const OTHER_WIDTH = 0.68
const WIDE = 1
const MONOSPACE_WIDTH = 0.62
const BOLD_FACTOR = 1.08
/** A bold "@". */
const WIDEST = 1.05 * BOLD_FACTOR

/**
 * Indexed by character code. ASCII characters that the table doesn't list keep 0.68, and a code
 * above 127 finds no entry, so it counts as a full em.
 */
const asciiWidths = Array.from({ length: LAST_NARROW + 1 }, () => OTHER_WIDTH)
for (const [width, characters] of WIDTHS) {
  for (const character of characters) asciiWidths[character.charCodeAt(0)] = width
}

export const conservativeArialGlyphWidthEm = (character: string): number =>
  asciiWidths[character.codePointAt(0) as number] ?? WIDE

type Face = Pick<ShareTextBlock, 'bold' | 'monospace'>

/**
 * The monospace width holds for ASCII alone; other characters keep their full em. Bold monospace
 * comes to 0.62 × 1.08, about 0.67.
 */
function glyphWidth(character: string, { bold, monospace }: Face): number {
  const isNarrow = (character.codePointAt(0) as number) <= LAST_NARROW
  const width = monospace && isNarrow ? MONOSPACE_WIDTH : conservativeArialGlyphWidthEm(character)
  return bold ? width * BOLD_FACTOR : width
}

/** In parts of the font size. */
export function textWidthEm(text: string, face: Face = {}): number {
  let width = 0
  for (const character of text) width += glyphWidth(character, face)
  return width
}

const withUnixLines = (text: string) => text.replace(/\r\n?/g, '\n')

export interface ShareTextRun extends Face, Pick<ShareTextBlock, 'color' | 'italic' | 'decoration'> {
  text: string
}

interface FlowPlace {
  x: number
  y: number
  width: number
  fontSize?: number
  lineHeight?: number
}

/** Sets runs of text one after the other, in lines of their own making: what measures text differs from phone to phone. */
export function flowText(
  runs: readonly ShareTextRun[],
  { x, y, width, fontSize = typeScale.bodyLarge, lineHeight = lineHeights.bodyLarge }: FlowPlace,
): { textBlocks: ShareTextBlock[]; height: number } {
  const textBlocks: ShareTextBlock[] = []
  if (width <= 0) return { textBlocks, height: 0 }
  // Shrinks the font until even a bold "@" fits on a line: at a width of 11.34 the size is at most
  // 10.
  const size = Math.min(fontSize, width / WIDEST)
  let top = 0
  let offset = 0
  let isEmpty = true
  for (const { text, ...style } of runs) {
    let segment = ''
    // Where in the line this run's current segment begins. A run that follows 40 points of text
    // starts at 40, and at 0 after a break.
    let start = offset
    const endSegment = () => {
      if (segment)
        textBlocks.push({ ...style, x: x + start, y: y + top + size, lines: [segment], fontSize: size, lineHeight })
      segment = ''
    }
    const endLine = () => {
      endSegment()
      top += lineHeight
      offset = 0
      start = 0
    }
    for (const character of withUnixLines(text).replaceAll('\t', '    ')) {
      isEmpty = false
      if (character === '\n') {
        endLine()
        continue
      }
      const advance = glyphWidth(character, style) * size
      // The first glyph of a line is placed without this check, so a break can't leave an empty
      // line behind.
      if (offset > 0 && offset + advance > width) endLine()
      segment += character
      offset += advance
    }
    endSegment()
  }
  // The last line has no break after it and is added here: "a" is one line high, "a\n" two.
  return { textBlocks, height: isEmpty ? 0 : top + lineHeight }
}

/** The lines of a text that has one style. */
export function wrapSvgText(text: string, width: number, fontSize: number): string[] {
  const capacity = Math.max(1, width / fontSize)
  return withUnixLines(text)
    .split('\n')
    .flatMap((line) => {
      const lines: string[] = []
      let pending = ''
      let taken = 0
      for (const character of line) {
        const advance = conservativeArialGlyphWidthEm(character)
        // A line takes at least one character, so an "@" of 1.05 still stands alone where the
        // capacity is 1.
        if (pending && taken + advance > capacity) {
          lines.push(pending)
          pending = ''
          taken = 0
        }
        pending += character
        taken += advance
      }
      // An empty line yields one empty string, which keeps blank lines in the count.
      return [...lines, pending].map((wrapped) => wrapped.trimEnd())
    })
}
