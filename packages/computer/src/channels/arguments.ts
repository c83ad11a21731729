/*
 * Checks values that arrive from outside and narrows them to a type, so that a handler can go on
 * without checks of its own. A reader hands back the value it was given, unconverted, and throws
 * `invalidRequest` when it does not fit; `name` goes into that message. `knownSession` builds on
 * `text` and then asks the store, so a malformed id and an id without a session fail in different
 * ways.
 */
import { isRecord } from 'tamber-shared/is-record'
import type { SessionRecord } from 'tamber-shared/records'
import type { Desktop } from '../desktop.ts'
import { invalidRequest, unknownId } from '../refusal.ts'

export type Fields = Record<string, unknown>

/** Readers of what phones send: each gives a value of the right kind, or refuses the call. */
export function fields(value: unknown, name = 'The argument'): Fields {
  if (!isRecord(value)) throw invalidRequest(`${name} must be a record`)
  return value
}
export function text(value: unknown, name: string, maxLength = 100_000): string {
  if (typeof value !== 'string' || value === '' || value.length > maxLength)
    throw invalidRequest(`${name} must be a text of 1 to ${maxLength} characters`)
  return value
}
export function texts(value: unknown, name: string): string[] {
  // An empty list passes, and so do empty texts within it, unlike in `text`.
  if (!Array.isArray(value) || value.some((entry) => typeof entry !== 'string'))
    throw invalidRequest(`${name} must be a list of texts`)
  return value
}
export function wholeNumber(value: unknown, name: string, min: number, max: number): number {
  // Both bounds are allowed values. 2.5, NaN, the text "5" and 2 ** 53 are all refused.
  if (!Number.isSafeInteger(value) || (value as number) < min || (value as number) > max)
    throw invalidRequest(`${name} must be a whole number from ${min} to ${max}`)
  return value as number
}
export function oneOf<Value extends string>(value: unknown, name: string, known: readonly Value[]): Value {
  const found = known.find((candidate) => candidate === value)
  if (found === undefined) throw invalidRequest(`${name} must be one of ${known.join(', ')}`)
  return found
}

export function knownSession({ store }: Desktop, id: unknown): SessionRecord {
  const session = store.session(text(id, 'The session id'))
  // A session marked as deleted counts as unknown, even while the store still returns its record.
  if (!session || session.status === 'deleted') throw unknownId('session')
  return session
}
