import { type Clock, systemClock, type Timer } from '@/lib/clock'
import { log } from '@/lib/log'
import { createStore } from '@/lib/store'
import { appState } from '@/platform/device/app-state'

const PROBE_TIMEOUT_MS = 3_000

interface Recovered {
  /** Asks the page for a sign of life. */
  ping(id: number): void
  /** The page counts as gone from now on. */
  invalidate(): void
  isReady(): boolean
}

/** Puts a new page in the place of one that died, once per stay in the foreground. */
export function createPageRecovery({ ping, invalidate, isReady }: Recovered, clock: Clock = systemClock) {
  /** The page to draw; a new number means a new page. */
  const generation = createStore(0)
  let state = appState.get()
  let hasRebuilt = false
  let diedWhileAway = false
  let probe = 0
  let timer: Timer | null = null

  function endProbe(): void {
    clock.clearTimeout(timer)
    timer = null
    probe += 1
  }
  function rebuild(reason: string): void {
    endProbe()
    if (hasRebuilt || appState.get() !== 'active') return
    hasRebuilt = true
    diedWhileAway = false
    invalidate()
    log('warn', 'recovery', 'composer rebuilding', { reason })
    generation.set((shown) => shown + 1)
  }
  function follow(): void {
    const next = appState.get()
    if (next === state) return
    state = next
    endProbe()
    if (next !== 'active') return
    hasRebuilt = false
    if (diedWhileAway) rebuild('foreground-after-termination')
    else if (isReady()) {
      timer = clock.setTimeout(() => rebuild('foreground-probe-timeout'), PROBE_TIMEOUT_MS)
      ping(probe)
    }
  }
  return {
    generation,
    watch(): () => void {
      follow()
      const unsubscribe = appState.subscribe(follow)
      return () => {
        unsubscribe()
        endProbe()
      }
    },
    onTerminated(): void {
      diedWhileAway = true
      invalidate()
      rebuild('content-process-terminated')
    },
    onPong(id: number): void {
      if (id === probe) endProbe()
    },
    onReady(): void {
      endProbe()
      if (hasRebuilt) log('info', 'recovery', 'composer ready after rebuild')
    },
  }
}
