import { type Clock, systemClock } from './clock.ts'
import { CodedError } from './coded-error.ts'

export function abortError(signal?: AbortSignal): Error {
  return signal?.reason instanceof Error ? signal.reason : new CodedError('ABORTED')
}

/** One signal for "the caller gave up" and "it took too long". Call `done` when the work ended, else the timer stays. */
export function abortAfter(ms: number, outer?: AbortSignal | null, clock: Clock = systemClock) {
  const controller = new AbortController()
  let hasExpired = false
  const follow = () => controller.abort(abortError(outer ?? undefined))
  const timer = clock.setTimeout(() => {
    hasExpired = true
    controller.abort(new CodedError('TIMEOUT'))
  }, ms)
  if (outer?.aborted) follow()
  else outer?.addEventListener('abort', follow, { once: true })
  const done = () => {
    clock.clearTimeout(timer)
    outer?.removeEventListener('abort', follow)
  }
  return {
    signal: controller.signal,
    hasExpired: () => hasExpired,
    done,
    /** Also lets go of what still runs, such as an answer that nobody read to its end. */
    end() {
      done()
      controller.abort()
    },
  }
}
