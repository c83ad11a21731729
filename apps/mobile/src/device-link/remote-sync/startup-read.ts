import { type Clock, systemClock } from '@/lib/clock'

export const HOME_STARTUP_LOCAL_READ_TIMEOUT_MS = 2_000

/** A read of local storage that never holds a screen back: `initial` gives up on it after the deadline. */
export function startBoundedStartupRead<Value>(
  read: Promise<Value> | Value,
  fallback: Value,
  deadlineMs = HOME_STARTUP_LOCAL_READ_TIMEOUT_MS,
  clock: Clock = systemClock,
) {
  const completion = Promise.resolve(read).then(
    (value) => ({ ok: true, value }),
    () => ({ ok: false, value: fallback }),
  )
  const initial = new Promise<{ timedOut: boolean; value: Value }>((resolve) => {
    const timer = clock.setTimeout(() => resolve({ timedOut: true, value: fallback }), deadlineMs)
    void completion.then(({ value }) => {
      clock.clearTimeout(timer)
      resolve({ timedOut: false, value })
    })
  })
  return { completion, initial }
}
