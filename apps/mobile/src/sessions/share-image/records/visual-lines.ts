/** As many letters as the narrowest bubble holds in a line; one of a wide script counts as two. */
export const MIN_HALF_WIDTH_UNITS_PER_VISUAL_LINE = 30

const unitsOf = (character: string) => ((character.codePointAt(0) as number) >= 0x1100 ? 2 : 1)

/** Where each line of a text ends when no more than `capacity` units stand in one. */
function* lineEnds(text: string, capacity: number): Generator<number> {
  let units = 0
  let at = 0
  for (const character of text) {
    const width = unitsOf(character)
    if (character === '\n') {
      yield at
      units = 0
    } else if (units > 0 && units + width > capacity) {
      yield at
      units = width
    } else units += width
    at += character.length
  }
  if (text !== '') yield text.length
}

export function estimateTextVisualLineCount(text: string, capacity: number): number {
  let count = 0
  for (const _ of lineEnds(text, capacity)) count++
  return count
}

export function truncateTextToVisualLines(text: string, lines: number, capacity: number): string {
  let count = 0
  for (const end of lineEnds(text, capacity)) if (++count === lines) return text.slice(0, end)
  return lines > 0 ? text : ''
}

export function mayExceedVisualLineThreshold(text: string, threshold: number): boolean {
  let count = 0
  for (const _ of lineEnds(text, MIN_HALF_WIDTH_UNITS_PER_VISUAL_LINE)) if (++count > threshold) return true
  return false
}
