/*
 * Logs how a list is scrolled without logging each event. The scroll log packs four flags into one
 * number, and its sampler lets a call through when that number changes, when 250 ms have passed or
 * when the call is final.
 */
import { log } from '@/lib/log'
import type { MessageListMetrics } from './list-metrics'

const SAMPLE_EVERY_MS = 250

/** Thins out what a steady scroll would log; a change of state is told at once. */
export function createScrollDebugSampler(now: () => number = () => performance.now()) {
  let sampledAt = Number.NEGATIVE_INFINITY
  // No real code is negative, so the first call always passes.
  let sampledCode = -1
  return (code: number, force: boolean): boolean => {
    const time = now()
    if (!force && code === sampledCode && time - sampledAt < SAMPLE_EVERY_MS) return false
    // A forced sample restarts the interval too.
    sampledAt = time
    sampledCode = code
    return true
  }
}

interface ScrollState extends MessageListMetrics {
  hostRef?: string
  sessionRef: string
  itemCount: number
  initialAnchorDone: boolean
  reopening: boolean
  dragging: boolean
  momentum: boolean
  readingOlder: boolean
  nearBottom: boolean
}

/** Tells the log how a list is scrolled. */
export function createScrollLog() {
  const sample = createScrollDebugSampler()
  return ({ hostRef, sessionRef, ...state }: ScrollState, final: boolean): void => {
    const flags = [state.dragging, state.momentum, state.readingOlder, state.nearBottom]
    // One bit per flag, in order: dragging and nearBottom together give 1 + 8 = 9.
    const code = flags.reduce((sum, flag, bit) => sum | (Number(flag) << bit), 0)
    if (!sample(code, final)) return
    log('debug', 'scroll', 'list scroll', {
      hostRef: hostRef?.slice(0, 8),
      sessionRef: sessionRef.slice(0, 8),
      ...state,
    })
  }
}
