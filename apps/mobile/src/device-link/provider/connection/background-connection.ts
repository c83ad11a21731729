/*
 * Takes a connection down in steps once the app is in the background and brings it up again on
 * return. Going to the background releases topics at once and starts the grace timer; when that
 * fires, topics are released again and the stop waits for pending work or a time limit. Returning
 * cancels all this and connects. Each of the three calls opens a new generation, by which late
 * timers and promises of an earlier period know to do nothing.
 */
import { type Clock, systemClock, type Timer } from '@/lib/clock'
import { Generation } from '@/lib/owner-guard'

/** Counted from the move to the background: no hand-over may keep the connection up for longer. */
export const BACKGROUND_TRANSITION_TIMEOUT_MS = 4_000

export type BackgroundPhase =
  | { phase: 'background'; releases: number }
  | { phase: 'release-settled'; releases: number; failed: number }
  | { phase: 'grace-fired'; transitions: number }
  | { phase: 'stop'; reason: 'grace'; releaseOutcome: 'settled'; releases: number; failed: number }
  | { phase: 'stop'; reason: 'grace'; releaseOutcome: 'timed-out' }
  | { phase: 'stop'; reason: 'suspended' }
  | { phase: 'active' }
export type BackgroundPhaseEvent = BackgroundPhase & { generation: number; elapsedMs: number }

export interface BackgroundConnectionOptions {
  /** Lets go of the topics that push much; one promise for each request sent. */
  releaseTopics: () => Promise<unknown>[]
  isBackground: () => boolean
  pendingTransitions?: () => Promise<unknown>[]
  graceMs: number
  releaseWaitMs: number
  /** After a longer absence the old connection is taken for dead. */
  suspendMs: number
  stop: () => void
  connect: () => void
  report?: (event: BackgroundPhaseEvent) => void
  clock?: Clock
}

/** Winds the connection down in stages, so that a glance at another app costs nothing. */
export function createBackgroundConnection(options: BackgroundConnectionOptions) {
  const { releaseTopics, isBackground, pendingTransitions, stop, connect, clock = systemClock } = options
  const periods = new Generation()
  let backgroundAt: number | null = null
  let graceTimer: Timer | null = null
  let waitTimer: Timer | null = null

  // Zero in the foreground, and never negative if the clock is set back.
  const elapsed = () => (backgroundAt === null ? 0 : Math.max(0, clock.now() - backgroundAt))
  const report = (phase: BackgroundPhase, at = { generation: periods.value, elapsedMs: elapsed() }) => {
    try {
      options.report?.({ ...phase, ...at })
    } catch {
      // Diagnostics never keep the connection from its course.
    }
  }
  const clearTimers = () => {
    clock.clearTimeout(graceTimer)
    clock.clearTimeout(waitTimer)
    graceTimer = null
    waitTimer = null
  }

  const windDown = (isCurrent: () => boolean) => {
    if (!isBackground() || !isCurrent()) return
    const transitions = pendingTransitions?.() ?? []
    report({ phase: 'grace-fired', transitions: transitions.length })
    const releases = releaseTopics()
    // Pending transitions get what is left of the 4000 ms since the move to the background: after
    // a grace of 3000 they have 1000, after 5000 none. Without transitions the release wait
    // applies in full.
    const waitMs =
      transitions.length > 0 ? Math.max(0, BACKGROUND_TRANSITION_TIMEOUT_MS - elapsed()) : options.releaseWaitMs
    const finish = (phase: BackgroundPhase) => {
      // The wait timer doubles as the mark that nothing has finished yet. Whichever of time limit
      // and settlement comes first clears it, so stop runs once at most.
      if (!isCurrent() || !waitTimer) return
      clearTimers()
      // The app may be in front again before active() is called; the connection then stays up.
      if (!isBackground()) return
      report(phase)
      stop()
    }
    waitTimer = clock.setTimeout(() => finish({ phase: 'stop', reason: 'grace', releaseOutcome: 'timed-out' }), waitMs)
    // Transitions are waited for, but only the releases are counted in the report.
    void Promise.all([Promise.allSettled(releases), Promise.allSettled(transitions)]).then(([outcomes]) =>
      finish({ phase: 'stop', reason: 'grace', releaseOutcome: 'settled', ...countFailed(outcomes) }),
    )
  }

  return {
    background(): void {
      clearTimers()
      const { isCurrent } = periods.next()
      backgroundAt = clock.now()
      const releases = releaseTopics()
      report({ phase: 'background', releases: releases.length })
      void Promise.allSettled(releases).then((outcomes) => {
        if (isCurrent()) report({ phase: 'release-settled', ...countFailed(outcomes) })
      })
      graceTimer = clock.setTimeout(() => windDown(isCurrent), options.graceMs)
    },

    active(): void {
      // Both values must be read before the reset below, which sets elapsed() to zero and moves
      // the generation on.
      const awayMs = elapsed()
      const leftGeneration = periods.value
      report({ phase: 'active' })
      backgroundAt = null
      periods.next()
      clearTimers()
      // With a limit of 60000, an absence of 60000 keeps the old connection and 60001 stops it
      // first. The connect below follows in both cases.
      if (awayMs > options.suspendMs) {
        report({ phase: 'stop', reason: 'suspended' }, { generation: leftGeneration, elapsedMs: awayMs })
        stop()
      }
      connect()
    },

    // Cancels what is planned but doesn't stop the connection; that is left to the caller.
    dispose(): void {
      periods.next()
      backgroundAt = null
      clearTimers()
    },
  }
}

const countFailed = (outcomes: PromiseSettledResult<unknown>[]) => ({
  releases: outcomes.length,
  failed: outcomes.filter((outcome) => outcome.status === 'rejected').length,
})
