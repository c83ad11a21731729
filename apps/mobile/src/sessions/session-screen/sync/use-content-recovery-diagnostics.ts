/*
 * Measures and logs the time from 'syncing' to the next state of a screen's content. Each
 * measurement has a wall time and a foreground time, the latter from a Stopwatch that runs only
 * while the app is active and the screen has focus. One effect begins and ends measurements as the
 * state changes; the other pauses and resumes the stopwatch.
 */
import { useIsFocused } from 'expo-router'
import { useEffect, useRef } from 'react'
import { type Clock, systemClock } from '@/lib/clock'
import { log } from '@/lib/log'
import { useStore } from '@/lib/use-store'
import { appState } from '@/platform/device/app-state'

/** Logs how long the content of a screen took to be up to date, and how much of that the user waited for it. */
export function useContentRecoveryDiagnostics(state: string, identity: string, clock: Clock = systemClock): void {
  const isFocused = useIsFocused()
  const isWatched = useStore(appState) === 'active' && isFocused
  const recovery = useRef<{ identity: string; startedAt: number; watch: Stopwatch } | null>(null)

  // biome-ignore lint/correctness/useExhaustiveDependencies: who watches is followed below
  useEffect(() => {
    // A measurement begun for another identity is discarded, so that its time is not charged to
    // the new one.
    if (recovery.current?.identity !== identity) recovery.current = null
    if (state === 'syncing')
      recovery.current = { identity, startedAt: clock.now(), watch: new Stopwatch(clock, isWatched) }
    if (!recovery.current) return
    const { startedAt, watch } = recovery.current
    const foregroundElapsedMs = watch.elapsed()
    const elapsed = { elapsedMs: foregroundElapsedMs, foregroundElapsedMs, wallElapsedMs: clock.now() - startedAt }
    log('debug', 'recovery', 'content recovery state', { state, ...elapsed })
    // Cleared only after the last log line. Further states are not logged until 'syncing' begins a
    // new measurement.
    if (state !== 'syncing') recovery.current = null
  }, [state, identity, clock])
  useEffect(() => recovery.current?.watch.run(isWatched), [isWatched])
}

/**
 * Adds up the stretches in which it runs; `since` is null while it is paused. Run from 100 to 400
 * and again from 1000, it shows 300 + 200 = 500 at 1200.
 */
class Stopwatch {
  private readonly clock: Clock
  private spent = 0
  private since: number | null = null

  constructor(clock: Clock, runs: boolean) {
    this.clock = clock
    this.run(runs)
  }

  run(runs: boolean): void {
    // The current stretch has to be added before `since` changes. Calling run(true) twice
    // therefore neither loses time nor counts it twice.
    this.spent = this.elapsed()
    this.since = runs ? this.clock.monotonic() : null
  }
  elapsed = (): number => this.spent + (this.since === null ? 0 : this.clock.monotonic() - this.since)
}
