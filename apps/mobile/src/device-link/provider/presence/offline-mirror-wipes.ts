/*
 * Gathers device ids for a short moment and hands them to flush as one array. The first id starts
 * the timer and later ones join without prolonging it. Claims are asked only when it fires, so a
 * device that is no longer due drops out.
 */
import { type Clock, systemClock, type Timer } from '@/lib/clock'
import type { WipeClaim } from './presence-wipe-timers'

/** One batch for computers that fall due together: the stores then tell their listeners once. */
const FLUSH_DELAY_MS = 16

export function createOfflineMirrorWipeQueue(flush: (deviceIds: string[]) => void, clock: Clock = systemClock) {
  let batch: Map<string, WipeClaim | undefined> | null = null
  let timer: Timer | null = null

  const clear = () => {
    batch = null
    clock.clearTimeout(timer)
  }
  return {
    enqueue(deviceId: string, claim?: WipeClaim): void {
      if (!deviceId) return
      if (batch) {
        batch.set(deviceId, claim)
        return
      }
      const started = new Map([[deviceId, claim]])
      batch = started
      timer = clock.setTimeout(() => {
        // The batch may have been cleared and another begun since; only its own timer may flush
        // it.
        if (batch !== started) return
        batch = null
        const due = [...started].filter(([, isDue]) => !isDue || isDue()).map(([id]) => id)
        if (due.length > 0) flush(due)
      }, FLUSH_DELAY_MS)
    },
    cancel(deviceId: string): void {
      // Removing the last id also stops the timer, so the next id gets a full delay.
      if (batch?.delete(deviceId) && batch.size === 0) clear()
    },
    clear,
    pendingCount: (): number => batch?.size ?? 0,
  }
}
