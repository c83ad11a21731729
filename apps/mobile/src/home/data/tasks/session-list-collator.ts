let collator: Intl.Collator | null = null
const ISO_TIME = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/

/** Compares as the device's own language sorts, whatever language the app speaks. */
export function compareSessionListStrings(a: string, b: string): number {
  if (a === b) return 0
  // Times of one form sort alike in every language, and lists consist of little else.
  if (ISO_TIME.test(a) && ISO_TIME.test(b)) return a < b ? -1 : 1
  collator ??= new Intl.Collator()
  return collator.compare(a, b)
}

/** The device's language may have changed while the app was away. */
export function clearSessionListCollator(): void {
  collator = null
}
