/*
 * Turns reported failures into at most one pending retry on the given clock. The caller reports
 * each outcome: a failure may schedule a retry, a success cancels it and starts the pauses over,
 * and disposing ends it for good.
 */
import { type Clock, systemClock } from '@/lib/clock'
import { isAutoRecoveringRemoteError } from '@/lib/remote-error'
import { connectionRecoverySyncRetryDelayMs } from '../notice/connection-copy'

/** Reads again by itself after failures that heal, with growing pauses. */
export function createRemoteReadRecovery(retry: () => void, mayRetry: () => boolean, clock: Clock = systemClock) {
  // Counts scheduled retries, not failures: one reported while a timer is pending changes nothing.
  let attempts = 0
  let disposed = false
  let timer: ReturnType<Clock['setTimeout']> | null = null
  const cancel = () => {
    if (timer !== null) clock.clearTimeout(timer)
    timer = null
  }
  return {
    failed(error: unknown) {
      if (disposed || !mayRetry() || timer !== null || !isAutoRecoveringRemoteError(error)) return
      const delay = connectionRecoverySyncRetryDelayMs(attempts)
      attempts += 1
      timer = clock.setTimeout(() => {
        // Cleared before `retry`, or a failure of that very read would find a timer and schedule
        // nothing.
        timer = null
        // Asked again, since the answer may have changed during the pause.
        if (!disposed && mayRetry()) retry()
      }, delay)
    },
    succeeded() {
      cancel()
      attempts = 0
    },
    dispose() {
      disposed = true
      cancel()
    },
  }
}
