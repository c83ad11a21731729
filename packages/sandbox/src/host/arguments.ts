/*
 * Checks values that come from outside before the channels use them. Each function either hands
 * back the same value under a narrower type or throws an invalid request that names the field.
 */
import type { SessionRecord } from 'tamber-shared/records'
import type { Desktop } from './channel.ts'
import { invalidRequest, unknownId } from './refusal.ts'

export type Fields = Record<string, unknown>

export function fields(value: unknown, name = 'arguments'): Fields {
  // Null and arrays need their own tests, since typeof calls both "object".
  if (typeof value !== 'object' || value === null || Array.isArray(value))
    throw invalidRequest(`${name} must be a record`)
  return value as Fields
}
export function text(value: unknown, name: string): string {
  if (typeof value !== 'string' || value === '') throw invalidRequest(`${name} must be a text`)
  return value
}
/**
 * Unlike text, this lets empty entries pass, and an empty list too.
 */
export function texts(value: unknown, name: string): string[] {
  if (!Array.isArray(value) || value.some((entry) => typeof entry !== 'string'))
    throw invalidRequest(`${name} must be texts`)
  return value
}
export function wholeNumber(value: unknown, name: string, min: number, max: number): number {
  // Both bounds are included. Text such as "5", fractions, NaN and infinity are refused, not
  // converted.
  if (!Number.isSafeInteger(value) || (value as number) < min || (value as number) > max)
    throw invalidRequest(`${name} must be a number from ${min} to ${max}`)
  return value as number
}
/** The session named by the first argument. */
export function knownSession(desktop: Desktop, id: unknown): SessionRecord {
  const session = desktop.store.session(text(id, 'sessionId'))
  // A deleted session is answered just like one that never existed.
  if (!session || session.status === 'deleted') throw unknownId('session')
  return session
}
