import {
  LASTING_REMOTE_MARKERS,
  TRANSIENT_REMOTE_MARKERS,
  TRANSIENT_RETRY_ATTEMPTS,
  transientRetryDelayMs,
} from 'tamber-shared/remote-errors'
import { errorCode, errorMessage } from '@/lib/coded-error'

/** A failure that passes by itself: worth asking again. */
export function isTransientRemoteError(error: unknown): boolean {
  const code = errorCode(error)
  const message = errorMessage(error)
  const text = code && !message.includes(code) ? `[${code}] ${message}` : message
  if (LASTING_REMOTE_MARKERS.some((marker) => text.includes(marker))) return false
  return TRANSIENT_REMOTE_MARKERS.some((marker) => text.includes(marker))
}

export interface TransientRetryOptions {
  maxAttempts?: number
  sleep?: (ms: number) => Promise<void>
}

const wait = (ms: number) => new Promise<void>((resolve) => void setTimeout(resolve, ms))

export async function withTransientRemoteRetry<Result>(
  operation: () => Promise<Result>,
  { maxAttempts = TRANSIENT_RETRY_ATTEMPTS, sleep = wait }: TransientRetryOptions = {},
): Promise<Result> {
  for (let attempt = 0; ; attempt++) {
    try {
      return await operation()
    } catch (error) {
      if (attempt >= maxAttempts - 1 || !isTransientRemoteError(error)) throw error
      await sleep(transientRetryDelayMs(attempt))
    }
  }
}
