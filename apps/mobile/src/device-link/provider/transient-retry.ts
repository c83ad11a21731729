/*
 * Repeats a remote operation while its error passes `isTransientRemoteError`, up to `maxAttempts`
 * tries with pauses from `transientRetryDelayMs`; a clock is handed on only if the caller gives
 * one.
 */
import { TRANSIENT_RETRY_ATTEMPTS, transientRetryDelayMs } from 'tamber-shared/remote-errors'
import type { Clock } from '@/lib/clock'
import { isTransientRemoteError } from '@/lib/remote-error'
import { retry } from '@/lib/retry'

export function withTransientRemoteRetry<Result>(
  operation: () => Promise<Result>,
  { maxAttempts = TRANSIENT_RETRY_ATTEMPTS, clock }: { maxAttempts?: number; clock?: Clock } = {},
): Promise<Result> {
  return retry(() => operation(), {
    attempts: maxAttempts,
    delayMs: transientRetryDelayMs,
    shouldRetry: isTransientRemoteError,
    ...(clock && { clock }),
  })
}
