/** A field of another application, as far as it can be read. */
export interface FieldContext {
  /**
   * Where it is present in the current context, it is used instead of the three pieces around the
   * selection.
   */
  fullFieldContent?: string
  selectionBefore: string
  selectionAfter: string
}

export interface InspectEditInput {
  originalContext: FieldContext & { selectionLocation?: number; selectionLength?: number }
  currentContext: FieldContext & { selectedText: string }
  insertedText: string
  anchorChars?: number
  minAnchorChars?: number
}

/**
 * Lengths in UTF-16 units, handed out with refusals as well as with successes.
 */
interface Counts {
  expectedWindowChars: number
  currentWindowChars: number
  insertedChars: number
  leftAnchorChars: number
  rightAnchorChars: number
}

export type InspectedEdit = Counts &
  (
    | {
        ok: true
        reason: 'edited_text_extracted' | 'replacement_text_extracted' | 'approximate_replacement_text_extracted'
        editedText: string
      }
    | {
        ok: false
        reason:
          | 'empty_window'
          | 'unchanged'
          | 'inserted_text_still_present'
          | 'missing_anchors'
          | 'weak_left_anchor'
          | 'weak_right_anchor'
          | 'left_anchor_not_found'
          | 'right_anchor_not_found'
          | 'empty_edited_text'
          | 'edited_text_too_long'
      }
  )

const MOST_ADDED_CHARS = 80
const clamp = (value: number, most: number) => Math.min(Math.max(0, Math.floor(value)), most)

/**
 * Builds the field as it stood right after the insertion, with the selection replaced. "Hello X
 * today" with location 6, length 1 and "wrld" gives "Hello wrld today". Without the whole content
 * or a finite position, the pieces are joined instead.
 */
function expectedWindow({ originalContext, insertedText }: InspectEditInput): string {
  const { fullFieldContent, selectionLocation, selectionLength, selectionBefore, selectionAfter } = originalContext
  const isPlaced = Number.isFinite(selectionLocation) && Number.isFinite(selectionLength)
  if (fullFieldContent === undefined || !isPlaced) return selectionBefore + insertedText + selectionAfter
  const start = clamp(selectionLocation as number, fullFieldContent.length)
  // Bounded by what remains after start, so a selection reaching past the end stops there.
  const length = clamp(selectionLength as number, fullFieldContent.length - start)
  return fullFieldContent.slice(0, start) + insertedText + fullFieldContent.slice(start + length)
}

/** What a dictated text has become in a field that belongs to somebody else, or why that can't be told. */
export function inspectExternalEditedInsertedText(input: InspectEditInput): InspectedEdit {
  const { originalContext, currentContext, insertedText, anchorChars = 80, minAnchorChars = 2 } = input
  const { selectionBefore, selectionAfter } = originalContext
  const expected = expectedWindow(input)
  const current =
    currentContext.fullFieldContent ??
    currentContext.selectionBefore + currentContext.selectedText + currentContext.selectionAfter
  // Zero needs its own branch, since slice(-0) would return the whole text.
  const left = anchorChars > 0 ? selectionBefore.slice(-anchorChars) : ''
  const right = selectionAfter.slice(0, anchorChars)
  const counts: Counts = {
    expectedWindowChars: expected.length,
    currentWindowChars: current.length,
    insertedChars: insertedText.length,
    leftAnchorChars: left.length,
    rightAnchorChars: right.length,
  }
  const refuse = (reason: Extract<InspectedEdit, { ok: false }>['reason']): InspectedEdit => ({
    ok: false,
    reason,
    ...counts,
  })
  /** Where the insertion was at one end of the field, the whole field may stand for it. */
  const wholeField = (): InspectedEdit | null => {
    const editedText = current.trim()
    // One side must be blank: with text on both sides, the whole field would pass neighbours off
    // as part of the edit.
    const isUsable =
      (!selectionBefore.trim() || !selectionAfter.trim()) &&
      editedText !== '' &&
      editedText !== insertedText.trim() &&
      editedText.length <= insertedText.length + MOST_ADDED_CHARS
    return isUsable ? { ok: true, reason: 'replacement_text_extracted', editedText, ...counts } : null
  }
  // Kept as a function because comparing runs costs the product of both lengths. It runs only when
  // an anchor is lost and wholeField gives nothing.
  const resembling = () => inspectApproximateEditedText(input, current, counts)

  if (!expected || !current) return refuse('empty_window')
  // Has to precede the next check, which would also catch an unchanged field and report the other
  // reason.
  if (current === expected) return refuse('unchanged')
  if (current.includes(insertedText)) return refuse('inserted_text_still_present')
  const isLeftStrong = left.length >= minAnchorChars
  const isRightStrong = right.length >= minAnchorChars
  if (!isLeftStrong && !isRightStrong) return wholeField() ?? refuse('missing_anchors')
  // An empty side is taken as the edge of the field and needs no anchor. A side with text that is
  // too short to be found reliably is refused: by default one character is too few.
  if (!isLeftStrong && selectionBefore) return wholeField() ?? refuse('weak_left_anchor')
  if (!isRightStrong && selectionAfter) return wholeField() ?? refuse('weak_right_anchor')
  const leftAt = isLeftStrong ? current.lastIndexOf(left) : 0
  if (leftAt < 0) return wholeField() ?? resembling() ?? refuse('left_anchor_not_found')
  const start = isLeftStrong ? leftAt + left.length : 0
  // The search begins behind the left anchor, so the two cannot share characters. In "Hello
  // today", with "Hello " and " today" as anchors, the only space is already used and the right
  // one is not found.
  const end = isRightStrong ? current.indexOf(right, start) : current.length
  if (end < 0) return wholeField() ?? resembling() ?? refuse('right_anchor_not_found')
  const editedText = current.slice(start, end).trim()
  if (!editedText) return refuse('empty_edited_text')
  // Much more text than was inserted suggests that other writing got between the anchors.
  if (editedText.length > insertedText.length + MOST_ADDED_CHARS) return refuse('edited_text_too_long')
  return { ok: true, reason: 'edited_text_extracted', editedText, ...counts }
}

/**
 * Zero-width characters go first, as they would break a shared run without being seen.
 */
const visible = (text: string) => text.replace(/\u200b|\u200c|\u200d|\ufeff/g, '').trim()

/** Without its neighbours the text is known by a long piece that stayed. */
export function inspectApproximateEditedText(
  { insertedText }: InspectEditInput,
  current: string,
  counts: Counts,
): InspectedEdit | null {
  const editedText = visible(current)
  const inserted = visible(insertedText)
  // Spreading splits by code point, so a surrogate pair counts as one character in the run.
  const [a, b] = [[...inserted], [...editedText]]
  const isComparable =
    inserted !== editedText &&
    editedText.length <= inserted.length + MOST_ADDED_CHARS &&
    Math.min(a.length, b.length) >= 6
  // The run must cover 45 percent of the insertion, but at least 5 and at most 12 characters. For
  // the 19 characters of "the quick brown fox" that is 9, and "the quick brown dog jumps" shares
  // 16.
  const required = Math.min(12, Math.max(5, Math.ceil(0.45 * a.length)))
  return isComparable && longestSharedRun(a, b) >= required
    ? { ok: true, reason: 'approximate_replacement_text_extracted', editedText, ...counts }
    : null
}

/**
 * Finds the longest common substring, keeping only the previous row of the usual table, so memory
 * grows with b alone.
 */
function longestSharedRun(a: string[], b: string[]): number {
  let longest = 0
  let above = new Uint32Array(b.length + 1)
  for (const character of a) {
    // A fresh row starts at zero, which ends a run wherever characters differ. Reusing the array
    // would overwrite values that the next column still reads.
    const row = new Uint32Array(b.length + 1)
    for (let at = 1; at <= b.length; at++)
      if (b[at - 1] === character) {
        row[at] = (above[at - 1] ?? 0) + 1
        longest = Math.max(longest, row[at] as number)
      }
    above = row
  }
  return longest
}
