/** Time as a parameter: production hands in `systemClock`, a test a `ManualClock` of which it holds the hands. */
export interface Clock {
  /** Wall clock, milliseconds since the epoch; may jump. */
  now(): number
  /** Milliseconds that never run backwards. */
  monotonic(): number
  setTimeout(callback: () => void, ms: number): Timer
  clearTimeout(timer: Timer | null | undefined): void
}
export type Timer = { readonly id: unknown }

export const systemClock: Clock = {
  now: () => Date.now(),
  monotonic: () => performance.now(),
  setTimeout: (callback, ms) => ({ id: globalThis.setTimeout(callback, ms) }),
  clearTimeout: (timer) => {
    if (timer) globalThis.clearTimeout(timer.id as ReturnType<typeof globalThis.setTimeout>)
  },
}

export function sleep(ms: number, clock: Clock = systemClock): Promise<void> {
  return new Promise((resolve) => void clock.setTimeout(resolve, ms))
}

/** Calls `callback` every `ms`, the first time after `ms`. Returns the function that ends it. */
export function every(ms: number, callback: () => void, clock: Clock = systemClock): () => void {
  let timer: Timer | null = null
  let ended = false
  const next = () => {
    timer = clock.setTimeout(() => {
      if (ended) return
      next()
      callback()
    }, ms)
  }
  next()
  return () => {
    ended = true
    clock.clearTimeout(timer)
  }
}
