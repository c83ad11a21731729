import { isRecord, type PlainRecord } from '../is-record.ts'
import { matches, readFitting, readName } from '../read-record.ts'

/** Readers that the setup channels share: what does not fit is left out, never repaired. */
const SETUP_ID = /^[A-Za-z0-9][A-Za-z0-9._:/@%+~-]{0,255}$/
const SSH_HOST_ID = /^[A-Za-z0-9._@:+-]{1,255}$/
const MAX_JSON_DEPTH = 16

export const isSetupId = (value: unknown): value is string => matches(SETUP_ID, value)
export const isSetupIdOrNull = (value: unknown): value is string | null => value === null || isSetupId(value)
export const isSshHostId = (value: unknown): value is string => matches(SSH_HOST_ID, value)
export const isWebUrl = (value: unknown): value is string => matches(/^https?:\/\//i, value)

/** The first records that fit, up to the limit. */
export const readRecords = <Entry>(
  value: unknown,
  limit: number,
  read: (entry: PlainRecord) => Entry | null,
): Entry[] => readFitting(value, (entry) => (isRecord(entry) ? read(entry) : null), limit)

export function distinctTexts(value: unknown, limit: number, accepts: (text: unknown) => text is string): string[] {
  return Array.isArray(value) ? [...new Set(value.filter(accepts))].slice(0, limit) : []
}

export const isTextUpTo =
  (maxLength: number) =>
  (value: unknown): value is string =>
    readName(value, maxLength) !== null

/** Of the first `maxEntries` members, those whose name and text have the allowed length. */
export function textMap(
  value: unknown,
  maxEntries: number,
  maxKeyLength: number,
  maxTextLength: number,
  minTextLength = 1,
): Record<string, string> {
  const fits = (entry: [string, unknown]): entry is [string, string] => {
    const [key, text] = entry
    const isText = typeof text === 'string' && text.length >= minTextLength && text.length <= maxTextLength
    return isText && key !== '__proto__' && key.length > 0 && key.length <= maxKeyLength
  }
  return Object.fromEntries(isRecord(value) ? Object.entries(value).slice(0, maxEntries).filter(fits) : [])
}

/** Nothing but what JSON can say, and not deeper than a reader may safely follow. */
export function isJsonSafe(value: unknown, depth = 0): boolean {
  if (depth > MAX_JSON_DEPTH) return false
  if (value === null || typeof value === 'string' || typeof value === 'boolean') return true
  if (typeof value === 'number') return Number.isFinite(value)
  if (Array.isArray(value)) return value.every((entry) => isJsonSafe(entry, depth + 1))
  return (
    isRecord(value) &&
    Object.entries(value).every(([key, member]) => key !== '__proto__' && isJsonSafe(member, depth + 1))
  )
}
