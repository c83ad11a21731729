/** An answer grows by pieces, and several places ask what is new in it. */
let last = { earlier: '', addition: '', whole: '' }

/** Puts a piece at the end of a text and remembers it for those who ask. */
export function growText(earlier: string, addition: string): string {
  const whole = earlier + addition
  last = { earlier, addition, whole }
  return whole
}

/** What a text has more than an earlier one; null when it begins otherwise. */
export function additionTo(earlier: string, whole: string): string | null {
  // Two names of one text are told at once, however long it is.
  if (whole === last.whole && earlier === last.earlier) return last.addition
  // Cut and compared as a whole: several times faster than `startsWith` on a long text.
  return whole.slice(0, earlier.length) === earlier ? whole.slice(earlier.length) : null
}
