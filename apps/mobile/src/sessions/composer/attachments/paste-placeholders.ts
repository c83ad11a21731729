import { type Clock, systemClock, type Timer } from '@/lib/clock'
import { createStore } from '@/lib/store'

const PASTE_LIMIT_MS = 30_000

/** Pictures that were pasted and have not arrived yet. They take places from the moment the paste begins. */
export function createPastePlaceholders(onTimeout: () => void, clock: Clock = systemClock) {
  const count = createStore(0)
  let batches: number[] = []
  let timer: Timer | null = null
  function change(next: number[]): void {
    batches = next
    count.set(next.reduce((sum, batch) => sum + batch, 0))
    clock.clearTimeout(timer)
    timer = next.length === 0 ? null : clock.setTimeout(expire, PASTE_LIMIT_MS)
  }
  function expire(): void {
    change([])
    onTimeout()
  }
  return {
    count,
    begin: (size: number) => change([...batches, size]),
    /** False when no paste was open. */
    dropOldest(): boolean {
      if (batches.length === 0) return false
      change(batches.slice(1))
      return true
    },
    clear: () => change([]),
  }
}
