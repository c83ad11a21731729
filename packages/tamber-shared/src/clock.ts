/** Time as a parameter: production hands in `systemClock`, a test a clock of which it holds the hands. */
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
