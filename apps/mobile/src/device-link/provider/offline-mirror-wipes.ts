/*
 * Collects device ids for a short moment and hands them to `flush` as one list. The first id
 * starts the timer, later ones join its batch without prolonging it, and claims are asked only
 * when the batch falls due.
 */
import { systemClock } from '@/lib/clock'
import type { WipeClaim } from './presence-wipe-timers'

/** One batch for computers that fall due together: the stores then tell their listeners once. */
const FLUSH_DELAY_MS = 16

/** Starts the flush later; returns what calls it off. */
export type FlushSchedule = (flush: () => void) => () => void

const afterAMoment: FlushSchedule = (flush) => {
  const timer = systemClock.setTimeout(flush, FLUSH_DELAY_MS)
  return () => systemClock.clearTimeout(timer)
}

export function createOfflineMirrorWipeQueue(
  flush: (deviceIds: string[]) => void,
  schedule: FlushSchedule = afterAMoment,
) {
  let batch: Map<string, WipeClaim | undefined> | null = null
  let cancelFlush: (() => void) | null = null

  const clear = () => {
    batch = null
    cancelFlush?.()
    cancelFlush = null
  }
  return {
    enqueue(deviceId: string, claim?: WipeClaim): void {
      if (!deviceId) return
      if (batch) {
        // An id queued twice is flushed once, with the latest claim.
        batch.set(deviceId, claim)
        return
      }
      const started = new Map([[deviceId, claim]])
      batch = started
      cancelFlush = schedule(() => {
        // A flush that still arrives after `clear` finds another batch, or none, and does nothing.
        if (batch !== started) return
        // Emptied before `flush` runs, so an id enqueued from within it starts a new batch.
        batch = null
        cancelFlush = null
        const due = [...started].filter(([, isDue]) => !isDue || isDue()).map(([id]) => id)
        if (due.length > 0) flush(due)
      })
    },
    cancel(deviceId: string): void {
      // Taking out the last id also calls off the timer.
      if (batch?.delete(deviceId) && batch.size === 0) clear()
    },
    clear,
    pendingCount: (): number => batch?.size ?? 0,
  }
}
