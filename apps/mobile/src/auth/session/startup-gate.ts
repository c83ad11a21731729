import { type Clock, systemClock } from '@/lib/clock'

/** The work's outcome, or null when it takes longer; it then goes on and its outcome is ignored here. */
export function awaitAuthStartupGate<Result>(
  work: Promise<Result>,
  timeoutMs: number,
  clock: Clock = systemClock,
): Promise<Result | null> {
  return new Promise((resolve, reject) => {
    const timer = clock.setTimeout(() => resolve(null), timeoutMs)
    work.then(resolve, reject).finally(() => clock.clearTimeout(timer))
  })
}
