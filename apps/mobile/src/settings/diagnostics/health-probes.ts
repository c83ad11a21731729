/*
 * Measures how far the JavaScript loop and the UI thread fall behind, and logs stalls, render
 * metrics and work metrics. A fast timer records loop lag; a slower one looks for stalls, pings
 * the UI thread, logs the metrics and asks for a flush. Both share reference times that a change
 * of app state sets anew, so time in the background is not taken for a stall. The returned
 * function ends the timers and the subscription.
 */
import {
  recordLoopLag,
  recordUiThreadLag,
  setJankMetricsEnabled,
  takeJankMetrics,
  takeSyncWorkMetrics,
} from '@/device-link/provider/metering/jank-metrics'
import { type Clock, every, systemClock } from '@/lib/clock'
import { log } from '@/lib/log'
import { appState } from '@/platform/device/app-state'
import { getMobileMarkdownRenderMetrics, getMobileMessageWebViewMetrics } from '@/sessions/render-metrics'
import { flushDiagnostics } from './local-diagnostics'
import { createUiThreadProbe, createWorkletUiPing, UI_THREAD_STALL_MS } from './ui-thread-probe'

const TICK_MS = 2_000
const STALL_GAP_MS = 3_000
const LOOP_LAG_MS = 250
/**
 * Unchanged render metrics are written again only after this time, or at once with a stall.
 */
const RENDER_METRICS_REPEAT_MS = 30_000
/**
 * 15 ticks of 2 seconds: work metrics about every 30 seconds while nothing stalls.
 */
const TICKS_BETWEEN_WORK_METRICS = 15

/** Watches, while the log is recorded, whether the app can still follow its user. Returns the function that ends it. */
export function startHealthProbes(clock: Clock = systemClock): () => void {
  const isActive = () => appState.get() === 'active'
  let lastTick = clock.monotonic()
  let lastWall = clock.now()
  let lastChange = lastTick
  let loopReference = lastTick
  let ticks = 0
  let renders = { text: '', at: Number.NEGATIVE_INFINITY }

  const uiThread = createUiThreadProbe({
    ping: createWorkletUiPing(),
    now: clock.monotonic,
    onLag(lagMs) {
      recordUiThreadLag(lagMs)
      if (lagMs >= UI_THREAD_STALL_MS) log('warn', 'lifecycle', 'ui thread stall', { lagMs })
    },
    onUnanswered: (pendingMs) => log('warn', 'lifecycle', 'ui thread ping unanswered', { pendingMs }),
  })

  /** The app has not been looked at meanwhile: what passed was no stall. */
  function beginAnew(): void {
    // Every reference moves together; one left behind would count the pause as lag at the next
    // tick. Resetting the probe also makes a late answer to an old ping count for nothing.
    lastTick = clock.monotonic()
    lastWall = clock.now()
    lastChange = lastTick
    loopReference = lastTick
    renders = { text: '', at: Number.NEGATIVE_INFINITY }
    uiThread.reset()
  }

  function noteStall(): boolean {
    const now = clock.monotonic()
    // The gap includes the planned wait: ticks 5000 ms apart are reported as 3000 ms elapsed.
    const gap = now - lastTick
    const isStalled = isActive() && gap > STALL_GAP_MS
    if (isStalled)
      log('warn', 'lifecycle', 'js stall', {
        elapsedMs: Math.round(gap - TICK_MS),
        wallElapsedMs: Math.max(0, clock.now() - lastWall - TICK_MS),
        lifecycleElapsedMs: Math.round(now - lastChange),
      })
    lastTick = now
    lastWall = clock.now()
    return isStalled
  }

  function noteRenders(isStalled: boolean): void {
    const metrics = { markdown: getMobileMarkdownRenderMetrics(), webViews: getMobileMessageWebViewMetrics() }
    const text = JSON.stringify(metrics)
    const now = clock.monotonic()
    if (!isStalled && text === renders.text && now - renders.at < RENDER_METRICS_REPEAT_MS) return
    renders = { text, at: now }
    log('debug', 'performance', 'render metrics', metrics)
  }

  setJankMetricsEnabled(true)
  const stop = [
    every(
      LOOP_LAG_MS,
      () => {
        const now = clock.monotonic()
        // A callback 400 ms after the last one gives a lag of 150 ms. The reference below moves on
        // even while inactive.
        if (isActive()) recordLoopLag(Math.max(0, now - loopReference - LOOP_LAG_MS))
        loopReference = now
      },
      clock,
    ),
    every(
      TICK_MS,
      () => {
        const isStalled = noteStall()
        if (isActive()) uiThread.sample()
        noteRenders(isStalled)
        ticks += 1
        if (isStalled || ticks >= TICKS_BETWEEN_WORK_METRICS) {
          ticks = 0
          log('debug', 'performance', 'jank metrics', takeJankMetrics())
          log('debug', 'performance', 'sync work metrics', takeSyncWorkMetrics())
        }
        // A failed flush must not end the probes; the next tick tries again.
        flushDiagnostics().catch(() => undefined)
      },
      clock,
    ),
    appState.subscribe(beginAnew),
  ]
  return () => {
    for (const end of stop) end()
    setJankMetricsEnabled(false)
  }
}
