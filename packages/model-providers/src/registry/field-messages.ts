/*
 * Turns checks on single fields into messages that begin with the caller's path, so a caller can
 * pass the first non-null result on. In the checks of one optional value, undefined passes, so a
 * caller that requires the field has to test for its presence itself.
 */
import { isEffort } from './model-metadata.ts'

// The faults that many checks share. Each gives its message, or null when the value passes.

export function otherFieldError(value: object, allowed: readonly string[], path: string): string | null {
  // Reports the first surplus own key alone: with allowed ['id'], path 'model' and { id: 1, x: 2 }
  // the message is 'model.x is not allowed'.
  const other = Object.keys(value).find((name) => !allowed.includes(name))
  return other === undefined ? null : `${path}.${other} is not allowed`
}

/**
 * The length is that of the untrimmed text, so spaces at the ends count towards the limit.
 */
export const optionalTextError = (value: unknown, path: string, longest: number) =>
  value === undefined || (typeof value === 'string' && value.trim() !== '' && value.length <= longest)
    ? null
    : `${path} must be a non-empty string of at most ${longest} characters when present`

export const optionalCountError = (value: unknown, path: string) =>
  value === undefined || (Number.isSafeInteger(value) && (value as number) > 0)
    ? null
    : `${path} must be a positive integer when present`

export const optionalNumberError = (value: unknown, path: string, refusesNegatives = false) => {
  if (value === undefined) return null
  if (!Number.isFinite(value)) return `${path} must be a finite number when present`
  // The cast holds because Number.isFinite does not convert: strings and null were refused above,
  // along with NaN.
  return refusesNegatives && (value as number) < 0 ? `${path} must not be negative` : null
}

export const isEffortList = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every(isEffort) && new Set(value).size === value.length

export const effortListError = (value: unknown, path: string) =>
  value === undefined || isEffortList(value) ? null : `${path} must be an array of distinct supported efforts`

export const optionalFlagError = (value: unknown, path: string) =>
  value === undefined || typeof value === 'boolean' ? null : `${path} must be a boolean when present`
