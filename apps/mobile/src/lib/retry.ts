import { type Clock, sleep, systemClock } from './clock'

export interface RetryOptions {
  /** Tries in all, the first included. */
  attempts: number
  /** Pause after the failed attempt, counted from 0. */
  delayMs: (attempt: number) => number
  shouldRetry?: (error: unknown, attempt: number) => boolean
  clock?: Clock
}

/** Repeats failed work with pauses between; the last error reaches the caller. */
export async function retry<Result>(
  work: (attempt: number) => Promise<Result>,
  options: RetryOptions,
): Promise<Result> {
  const { attempts, delayMs, shouldRetry = () => true, clock = systemClock } = options
  for (let attempt = 0; ; attempt++) {
    try {
      return await work(attempt)
    } catch (error) {
      if (attempt + 1 >= attempts || !shouldRetry(error, attempt)) throw error
      await sleep(delayMs(attempt), clock)
      // What made a repeat sensible may have changed during the pause.
      if (!shouldRetry(error, attempt)) throw error
    }
  }
}
