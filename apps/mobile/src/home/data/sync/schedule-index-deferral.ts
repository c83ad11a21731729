/*
 * Puts off a callback by a delay and hands back the function that cancels it. The registry keeps
 * one such function under each key, so scheduling again under a key drops the earlier callback.
 */
import { type Clock, systemClock } from '@/lib/clock'

export const SCHEDULE_INDEX_HYDRATION_DEFER_MS = 800

export function deferScheduleIndexHydration(
  callback: () => void,
  delayMs: number = SCHEDULE_INDEX_HYDRATION_DEFER_MS,
  clock: Clock = systemClock,
): () => void {
  const timer = clock.setTimeout(callback, delayMs)
  return () => clock.clearTimeout(timer)
}

/** One pending read for each computer: a new one takes the place of the last. */
export function createScheduleIndexDeferRegistry(defer = deferScheduleIndexHydration) {
  const pending = new Map<string, () => void>()
  return {
    schedule(key: string, callback: () => void, delayMs?: number): void {
      pending.get(key)?.()
      const cancel = defer(() => {
        // The entry goes before the callback runs, so a callback that schedules the same key again
        // keeps its new entry.
        if (pending.get(key) === cancel) pending.delete(key)
        callback()
      }, delayMs)
      pending.set(key, cancel)
    },
    cancelAll(): void {
      for (const cancel of pending.values()) cancel()
      pending.clear()
    },
  }
}
