/*
 * Checks for a single value of unknown type: a fitting value comes back under a narrower type, and
 * an unfit one throws through refuse. As refuse returns never, a parser can nest these calls
 * inside an object literal and needs no branch for failure. flagsOf is lenient instead and leaves
 * out a member that isn't exactly true.
 */
import { asRecord, type UnknownRecord } from '../read-record.ts'
import { REMOTE_AGENT_BASE64_PATTERN } from './remote-agent-limits.ts'

/** Readers for the records that the two computers of a lent provider exchange: whatever doesn't fit ends the parse. */

export function refuse(): never {
  throw new Error('REMOTE_AGENT_INVALID')
}
export const recordOf = (value: unknown): UnknownRecord => asRecord(value) ?? refuse()
/**
 * Strings, fractions and NaN fail the safe-integer test, both ends are inclusive, and an undefined
 * max falls back to the default.
 */
export const countOf = (value: unknown, max = Number.MAX_SAFE_INTEGER, min = 0): number =>
  Number.isSafeInteger(value) && (value as number) >= min && (value as number) <= max ? (value as number) : refuse()
export const textOf = (value: unknown, maxLength: number, minLength = 0): string =>
  typeof value === 'string' && value.length >= minLength && value.length <= maxLength ? value : refuse()
export const matchOf = (value: unknown, pattern: RegExp): string =>
  typeof value === 'string' && pattern.test(value) ? value : refuse()
export const listOf = (value: unknown, max: number, min = 0): unknown[] =>
  Array.isArray(value) && value.length >= min && value.length <= max ? value : refuse()
export const oneOf = <const Value extends string>(value: unknown, allowed: readonly Value[]): Value =>
  allowed.includes(value as Value) ? (value as Value) : refuse()

/**
 * Base64 spends four characters on three bytes, so the length is bounded first: 524,288 bytes
 * allow 174,763 groups, or 699,052 characters.
 */
export const base64Of = (value: unknown, maxBytes: number): string =>
  matchOf(textOf(value, Math.ceil(maxBytes / 3) * 4), REMOTE_AGENT_BASE64_PATTERN)

/** The members of this name that are exactly true, in this order. */
export const flagsOf = <const Name extends string>(
  record: UnknownRecord,
  names: readonly Name[],
): Partial<Record<Name, true>> =>
  Object.fromEntries(names.filter((name) => record[name] === true).map((name) => [name, true])) as Partial<
    Record<Name, true>
  >
