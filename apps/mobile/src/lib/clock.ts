import { type Clock, systemClock, type Timer } from 'tamber-shared/clock'

export { type Clock, systemClock, type Timer }

/** Ends early with the signal, without a word: whoever goes on asks why. */
export function sleep(ms: number, clock: Clock = systemClock, signal?: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    const end = () => {
      clock.clearTimeout(timer)
      signal?.removeEventListener('abort', end)
      resolve()
    }
    const timer = clock.setTimeout(end, ms)
    if (signal?.aborted) end()
    else signal?.addEventListener('abort', end, { once: true })
  })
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
