import { isRecord, type PlainRecord } from './is-record.ts'

/** Readers for records that come from outside. Each gives null for what does not fit: invalid records are dropped, not repaired. */

export type UnknownRecord = PlainRecord

export const asRecord = (value: unknown): UnknownRecord | null => (isRecord(value) ? value : null)

/** The record's own member; inherited names such as "constructor" read as missing. */
export function own(record: UnknownRecord, key: string): unknown {
  return Object.hasOwn(record, key) ? record[key] : undefined
}

export function readText(value: unknown, maxLength = Number.POSITIVE_INFINITY): string | null {
  return typeof value === 'string' && value.length <= maxLength ? value : null
}

/** A text with at least one character. */
export function readName(value: unknown, maxLength = Number.POSITIVE_INFINITY): string | null {
  const text = readText(value, maxLength)
  return text ? text : null
}

export const matches = (pattern: RegExp, value: unknown): value is string =>
  typeof value === 'string' && pattern.test(value)

/** What is left of a text without the blanks around it; null for nothing. */
export function readTrimmed(value: unknown): string | null {
  return readName(readText(value)?.trim())
}

export function readNumber(
  value: unknown,
  min = Number.NEGATIVE_INFINITY,
  max = Number.POSITIVE_INFINITY,
): number | null {
  return typeof value === 'number' && Number.isFinite(value) && value >= min && value <= max ? value : null
}

export function readInteger(
  value: unknown,
  min = Number.MIN_SAFE_INTEGER,
  max = Number.MAX_SAFE_INTEGER,
): number | null {
  return Number.isSafeInteger(value) ? readNumber(value, min, max) : null
}

/** Beyond the year 9999 there are only mistaken units, and texts that no longer sort by time. */
const LAST_MOMENT = Date.UTC(10_000, 0) - 1

/** A time in milliseconds, given as a number or as text. */
export function readMoment(value: unknown): number | null {
  return readNumber(typeof value === 'string' ? Date.parse(value) : value, 0, LAST_MOMENT)
}

/** The text by which times are stored and compared. */
export function momentText(time: unknown): string | null {
  const moment = readMoment(time)
  return moment === null ? null : new Date(moment).toISOString()
}

export function readFlag(value: unknown): boolean | null {
  return typeof value === 'boolean' ? value : null
}

export function readOneOf<const T extends string>(value: unknown, allowed: readonly T[]): T | null {
  return allowed.includes(value as T) ? (value as T) : null
}

/** Null when it is no list, is too long or has an entry that does not fit. */
export function readList<T>(
  value: unknown,
  read: (entry: unknown) => T | null,
  maxCount = Number.POSITIVE_INFINITY,
): T[] | null {
  if (!Array.isArray(value) || value.length > maxCount) return null
  const entries: T[] = []
  for (const entry of value) {
    const parsed = read(entry)
    if (parsed === null) return null
    entries.push(parsed)
  }
  return entries
}

/** The entries that fit, up to the limit. */
export function readFitting<T>(
  value: unknown,
  read: (entry: unknown) => T | null,
  maxCount = Number.POSITIVE_INFINITY,
): T[] {
  const entries: T[] = []
  for (const entry of Array.isArray(value) ? value : []) {
    if (entries.length >= maxCount) break
    const parsed = read(entry)
    if (parsed !== null) entries.push(parsed)
  }
  return entries
}

export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
