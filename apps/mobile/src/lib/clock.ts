import { type Clock, systemClock, type Timer } from 'tamber-shared/clock'

export { type Clock, sleep, systemClock, type Timer } from 'tamber-shared/clock'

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
