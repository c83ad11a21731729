/*
 * Chooses the text that tells why deleting an account failed. Known codes of the auth service lead
 * to texts of their own, with one text for both a lost network and a timeout; other codes and
 * other kinds of errors get the fallback.
 */
import { type LoginTextKey, loginText } from '../login-texts'
import { AuthApiError } from '../service/auth-api-error'

const KEYS = new Map<string, LoginTextKey>([
  ['ACCOUNT_DELETION_CHALLENGE_INVALID', 'accountDeletionErrorChallenge'],
  ['CODE_ATTEMPTS_EXCEEDED', 'accountDeletionErrorAttempts'],
  ['RATE_LIMITED', 'accountDeletionErrorRate'],
  ['ACCOUNT_DELETION_PENDING', 'accountDeletionErrorPending'],
  ['ACCOUNT_DELETION_PROCESSING', 'accountDeletionErrorProcessing'],
  ['ACCOUNT_DELETION_UNAVAILABLE', 'accountDeletionErrorUnavailable'],
  ['NETWORK_ERROR', 'accountDeletionErrorNetwork'],
  ['REQUEST_TIMEOUT', 'accountDeletionErrorNetwork'],
])

export function accountDeletionErrorText(error: unknown): string {
  const key = error instanceof AuthApiError ? KEYS.get(error.code) : undefined
  return loginText(key ?? 'accountDeletionErrorFallback')
}
