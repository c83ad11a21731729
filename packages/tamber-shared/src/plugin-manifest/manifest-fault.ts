import { CONTROL_CHARACTER } from '../plugin-channel/records.ts'
import type { UnknownRecord } from '../read-record.ts'
import { plainRecord } from './tool-ui.ts'

/** What a plugin's author is told; it never leaves the checks of a manifest. */
export class ManifestFault extends Error {}

/** Ends the checks with this reason unless the rule holds. */
export function need(holds: unknown, reason: string): asserts holds {
  if (!holds) throw new ManifestFault(reason)
}
export function needRecord(value: unknown, reason: string): UnknownRecord {
  const record = plainRecord(value)
  need(record, reason)
  return record
}
/** A value as the author has written it. */
export const quoted = (value: unknown): string => String(JSON.stringify(value))

const RESERVED_KEYS = [
  ...['__proto__', 'constructor', 'prototype', 'hasOwnProperty', 'isPrototypeOf', 'propertyIsEnumerable'],
  ...['toLocaleString', 'toString', 'valueOf'],
]
export const isWispManifestReservedRecordKey = (key: string): boolean => RESERVED_KEYS.includes(key)

/** The members of a section that this version does not know: they travel along unread. */
export const unknownDeclarationFields = (section: UnknownRecord, known: readonly string[]): UnknownRecord =>
  Object.fromEntries(Object.entries(section).filter(([key]) => !known.includes(key)))

export const isLine = (value: unknown, max: number): value is string =>
  typeof value === 'string' && value.trim() !== '' && value.length <= max && !CONTROL_CHARACTER.test(value)
