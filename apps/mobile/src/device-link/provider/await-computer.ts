import { errorCode } from '@/lib/coded-error'
import { retry } from '@/lib/retry'
import { isTransientRemoteError } from './transient-retry'

const ATTEMPTS = 30
const PAUSE_MS = 500

/** Asks again while the computer is away for a moment. Only for calls that do no harm when they arrive twice. */
export function awaitComputer<Result>(call: () => Promise<Result>): Promise<Result> {
  return retry(call, {
    attempts: ATTEMPTS,
    delayMs: () => PAUSE_MS,
    shouldRetry: (error) => errorCode(error) === 'DEVICE_OFFLINE' || isTransientRemoteError(error),
  })
}
