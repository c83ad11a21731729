const names = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' })

/** As people look for names: "2" before "10", capitals among the others. */
export const compareNames = (a: string, b: string): number => compareNumbers(a, b) ?? names.compare(a, b)

/**
 * Most names of a large folder differ in a number alone, of as many digits each ("IMG_0001.jpg"). There the first other
 * digit decides, and the collator would take ten times as long to say so. Null for all other names.
 */
function compareNumbers(a: string, b: string): number | null {
  let at = 0
  while (at < a.length && a.charCodeAt(at) === b.charCodeAt(at)) at++
  if (!isDigit(a, at) || !isDigit(b, at)) return null
  let end = at + 1
  while (isDigit(a, end) && isDigit(b, end)) end++
  return endsNumber(a, end) && endsNumber(b, end) ? a.charCodeAt(at) - b.charCodeAt(at) : null
}

function isDigit(text: string, at: number): boolean {
  const unit = text.charCodeAt(at)
  return unit >= 48 && unit <= 57
}
/** A sign of another script may be a digit, too. */
const endsNumber = (text: string, at: number): boolean =>
  at === text.length || (text.charCodeAt(at) < 128 && !isDigit(text, at))
