export type PlainRecord = Record<string, unknown>

/** An object with named members, as JSON gives it: no list, no null. */
export function isRecord(value: unknown): value is PlainRecord {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

/** No member beside these. */
export const hasOnly = (record: object, names: readonly string[]): boolean =>
  Object.keys(record).every((name) => names.includes(name))
