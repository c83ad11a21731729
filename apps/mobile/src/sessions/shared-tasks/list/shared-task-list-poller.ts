import { type Clock, systemClock, type Timer } from '@/lib/clock'

export const SHARED_TASK_LIST_ACTIVE_MS = 30_000
export const SHARED_TASK_LIST_IDLE_MS = 60_000
/** Coming back to the app this soon after the last reading asks for no other. */
export const SHARED_TASK_LIST_RESUME_MIN_MS = 10_000

interface PollerOptions {
  /** How many shared tasks there are; null when that could not be found out. */
  poll(options: { fresh: boolean }): Promise<number | null>
  isVisible(): boolean
  clock?: Clock
}

/** Says when the list of shared tasks is read: more often while there are any, and only while somebody looks. */
export function startSharedTaskListPoller({ poll, isVisible, clock = systemClock }: PollerOptions) {
  let isDisposed = false
  let isRunning = false
  let isRefreshWanted = false
  let interval = SHARED_TASK_LIST_IDLE_MS
  let lastStart = Number.NEGATIVE_INFINITY
  let timer: Timer | null = null

  const stopTimer = () => {
    clock.clearTimeout(timer)
    timer = null
  }
  const schedule = () => {
    stopTimer()
    if (!isDisposed && !isRunning && isVisible()) timer = clock.setTimeout(() => void run(), interval)
  }
  async function run(): Promise<void> {
    if (isDisposed || isRunning) return
    stopTimer()
    isRunning = true
    do {
      const fresh = isRefreshWanted
      isRefreshWanted = false
      lastStart = clock.now()
      const count = await poll({ fresh }).catch(() => null)
      if (count !== null) interval = count > 0 ? SHARED_TASK_LIST_ACTIVE_MS : SHARED_TASK_LIST_IDLE_MS
    } while (isRefreshWanted && !isDisposed && isVisible())
    isRunning = false
    schedule()
  }

  if (isVisible()) void run()
  return {
    refresh(): void {
      isRefreshWanted = true
      if (isVisible()) void run()
    },
    visibilityChanged(): void {
      const elapsed = clock.now() - lastStart
      // A clock that was set back says nothing of how long it has been.
      const isRecent = elapsed >= 0 && elapsed < SHARED_TASK_LIST_RESUME_MIN_MS
      if (!isVisible()) stopTimer()
      else if (isRecent && !isRefreshWanted) schedule()
      else {
        if (isRunning) isRefreshWanted = true
        void run()
      }
    },
    dispose(): void {
      isDisposed = true
      stopTimer()
    },
  }
}
