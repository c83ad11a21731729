import { type Clock, systemClock } from './clock'
import { CodedError } from './coded-error'

export { abortAfter, abortError } from 'tamber-shared/abort'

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
