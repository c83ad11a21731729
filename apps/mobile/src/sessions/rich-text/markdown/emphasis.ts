/*
 * Pairs emphasis markers and builds inlines that carry the resulting marks. pairRuns goes first:
 * it shortens the runs and notes in each what it opens and closes. resolveEmphasis then walks the
 * pieces once with a stack of active marks, and markers left without a partner come out as text.
 * Runs and finished inlines are changed in place, so the same pieces must not be resolved twice.
 */
import type { MobileMarkdownInline, MobileMarkdownMark } from './markdown-model'

/** A run of "*", "_" or "~" that may open or close an emphasis. */
export interface EmphasisRun {
  marker: string
  length: number
  canOpen: boolean
  canClose: boolean
  /**
   * In the order of pairing, so the innermost mark comes first.
   */
  opens: MobileMarkdownMark[]
  closes: MobileMarkdownMark[]
  /**
   * Stays as written while length shrinks, because the rule of three in pairs() needs the full
   * run.
   */
  originalLength: number
}

export type InlinePiece = string | EmphasisRun | MobileMarkdownInline

const isRun = (piece: InlinePiece): piece is EmphasisRun => typeof piece === 'object' && 'originalLength' in piece

export const emphasisRun = (marker: string, length: number, canOpen: boolean, canClose: boolean): EmphasisRun => ({
  marker,
  length,
  canOpen,
  canClose,
  opens: [],
  closes: [],
  originalLength: length,
})

/** Pairs every run that closes with the nearest one that opens. */
function pairRuns(pieces: readonly InlinePiece[]): void {
  const openers: { run: EmphasisRun; id: number }[] = []
  // What was searched in vain is not searched again: thousands of stray markers stay cheap.
  const searchedTo = new Map<string, number>()
  let nextId = 0
  for (const run of pieces) {
    if (!isRun(run)) continue
    while (run.canClose && run.length > 0) {
      // Holds all that pairs() reads of a closer, so a search that failed for one also fails for
      // later ones of the same kind.
      const kind = `${run.marker}${run.canOpen}${run.originalLength % 3}`
      const bottom = searchedTo.get(kind) ?? -1
      let at = openers.length - 1
      while (
        at >= 0 &&
        (openers[at] as { id: number }).id > bottom &&
        !pairs((openers[at] as { run: EmphasisRun }).run, run)
      )
        at--
      const opener = openers[at]
      if (!opener || opener.id <= bottom) {
        searchedTo.set(kind, openers.at(-1)?.id ?? bottom)
        break
      }
      // Two markers are taken where both runs have them: ***a*** is paired as strong first and
      // then as emphasis with the one left on each side.
      const taken = run.marker === '~' || (opener.run.length >= 2 && run.length >= 2) ? 2 : 1
      const mark = run.marker === '~' ? 'strikethrough' : taken === 2 ? 'strong' : 'emphasis'
      opener.run.length -= taken
      run.length -= taken
      opener.run.opens.push(mark)
      run.closes.push(mark)
      // Unpaired openers in between are dropped, as a later pair from them would overlap this one.
      openers.length = opener.run.length > 0 ? at + 1 : at
    }
    if (run.canOpen && run.length > 0) openers.push({ run, id: nextId++ })
  }
}

function pairs(opener: EmphasisRun, closer: EmphasisRun): boolean {
  if (opener.marker !== closer.marker) return false
  if (!opener.canClose && !closer.canOpen) return true
  const sum = opener.originalLength + closer.originalLength
  // In *a**b* the middle run could open or close; 1 + 2 is divisible by 3 and the lengths are not,
  // so it stays text and the outer two pair up.
  return sum % 3 !== 0 || (opener.originalLength % 3 === 0 && closer.originalLength % 3 === 0)
}

/** Characters that would be read as markup if the text were parsed once more. */
const MARKUP = /[\\`*_~$<[\]!/]/

function textInline(text: string, marks: MobileMarkdownMark[]): MobileMarkdownInline {
  const [mark] = marks
  if (!mark) return { type: 'text', text }
  return marks.length === 1 && !MARKUP.test(text) ? { type: mark, text } : { type: 'text', text, marks }
}

/** Turns texts, emphasis markers and finished inlines into the inlines that are drawn. */
export function resolveEmphasis(pieces: readonly InlinePiece[]): MobileMarkdownInline[] {
  pairRuns(pieces)
  const inlines: MobileMarkdownInline[] = []
  const active: MobileMarkdownMark[] = []
  let text = ''
  const flush = () => {
    // A mark nested in itself is given only once.
    if (text) inlines.push(textInline(text, [...new Set(active)]))
    text = ''
  }
  for (const piece of pieces) {
    if (typeof piece === 'string') text += piece
    else if (isRun(piece)) {
      if (piece.closes.length > 0) flush()
      // Closing comes before opening, so a run that does both ends the older marks and not its
      // own.
      active.length -= piece.closes.length
      text += piece.marker.repeat(piece.length)
      if (piece.opens.length > 0) flush()
      // Reversed, the outermost mark lies deepest in the stack and closers take the inner ones off
      // first.
      active.push(...piece.opens.reverse())
    } else {
      flush()
      if (active.length > 0) piece.marks = [...new Set(active)]
      inlines.push(piece)
    }
  }
  flush()
  return inlines
}
