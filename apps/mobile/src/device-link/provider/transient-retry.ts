import {
  LASTING_REMOTE_MARKERS,
  TRANSIENT_REMOTE_MARKERS,
  TRANSIENT_RETRY_ATTEMPTS,
  transientRetryDelayMs,
} from 'tamber-shared/remote-errors'
import { errorCode, errorMessage } from '@/lib/coded-error'
import { retry } from '@/lib/retry'

/** A failure that passes by itself: worth asking again. */
export function isTransientRemoteError(error: unknown): boolean {
  const code = errorCode(error)
  const message = errorMessage(error)
  const text = code && !message.includes(code) ? `[${code}] ${message}` : message
  if (LASTING_REMOTE_MARKERS.some((marker) => text.includes(marker))) return false
  return TRANSIENT_REMOTE_MARKERS.some((marker) => text.includes(marker))
}

export function withTransientRemoteRetry<Result>(
  operation: () => Promise<Result>,
  { maxAttempts = TRANSIENT_RETRY_ATTEMPTS }: { maxAttempts?: number } = {},
): Promise<Result> {
  return retry(() => operation(), {
    attempts: maxAttempts,
    delayMs: transientRetryDelayMs,
    shouldRetry: isTransientRemoteError,
  })
}
