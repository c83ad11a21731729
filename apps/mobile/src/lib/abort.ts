import { type Clock, systemClock } from './clock'
import { CodedError } from './coded-error'

export function abortError(signal?: AbortSignal): Error {
  return signal?.reason instanceof Error ? signal.reason : new CodedError('ABORTED')
}

/** One signal for "the caller gave up" and "it took too long". Call `done` when the work ended, else the timer stays. */
export function abortAfter(ms: number, outer?: AbortSignal | null, clock: Clock = systemClock) {
  const controller = new AbortController()
  const follow = () => controller.abort(abortError(outer ?? undefined))
  const timer = clock.setTimeout(() => controller.abort(new CodedError('TIMEOUT')), ms)
  if (outer?.aborted) follow()
  else outer?.addEventListener('abort', follow, { once: true })
  return {
    signal: controller.signal,
    done() {
      clock.clearTimeout(timer)
      outer?.removeEventListener('abort', follow)
    },
  }
}

/** The promise's outcome, or a rejection with `TIMEOUT` (or the given error) when it takes longer than `ms`. */
export function withDeadline<Result>(
  promise: Promise<Result>,
  ms: number,
  clock: Clock = systemClock,
  onTimeout: () => Error = () => new CodedError('TIMEOUT'),
): Promise<Result> {
  return new Promise((resolve, reject) => {
    const timer = clock.setTimeout(() => reject(onTimeout()), ms)
    promise.then(resolve, reject).finally(() => clock.clearTimeout(timer))
  })
}
