/** Time as a parameter, in the form that the app uses too: a test hands in a clock of its own. */
export interface Clock {
  now(): number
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
