/** Same content, whatever the order of its members; for values that came as JSON. */
export function deepValueEqual(a: unknown, b: unknown): boolean {
  if (Object.is(a, b)) return true
  if (typeof a !== 'object' || typeof b !== 'object' || a === null || b === null) return false
  if (Array.isArray(a) !== Array.isArray(b)) return false
  return shallowRecordEqual(a, b)
}

/** The same names with the same content; spares two records of one object the walk through them. */
export function shallowRecordEqual(a: object, b: object): boolean {
  if (a === b) return true
  const keys = Object.keys(a)
  if (keys.length !== Object.keys(b).length) return false
  return keys.every(
    (key) =>
      Object.hasOwn(b, key) && deepValueEqual((a as Record<string, unknown>)[key], (b as Record<string, unknown>)[key]),
  )
}

export function sameElementRefs<T>(a: readonly T[], b: readonly T[]): boolean {
  return a.length === b.length && a.every((entry, at) => entry === b[at])
}
