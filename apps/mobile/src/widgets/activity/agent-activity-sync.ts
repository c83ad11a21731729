/*
 * Passes local state to the surface at a bounded rate. sync compares what read gives with what was
 * last sent, then skips it, sends it or leaves one timer that syncs again later. Losing sight of
 * the state marks the surface stale once, and the next known state goes out at once.
 */
import { type Clock, systemClock, type Timer } from '@/lib/clock'
import { log } from '@/lib/log'
import type { AgentActivityModule } from './activity-native'
import type { AgentActivityState } from './project-agent-activity'

const SHORTEST_SPACING_MS = 1_000
const REPEAT_AFTER_MS = 60_000

/**
 * Shows the state that `read` gives: null where there is nothing to show, undefined where nobody can tell. A stream of
 * changes goes out once a second.
 */
export function createAgentActivitySync(
  read: () => AgentActivityState | null | undefined,
  target: Pick<AgentActivityModule, 'setState' | 'markStale'>,
  canSync: () => boolean = () => true,
  clock: Clock = systemClock,
) {
  // Undefined until the first send, which no state that gets as far as the comparison can equal.
  let sent: AgentActivityState | null | undefined
  let sentAt = Number.NEGATIVE_INFINITY
  let isUnverified = false
  let isDisposed = false
  let timer: Timer | null = null
  const cancel = () => {
    clock.clearTimeout(timer)
    timer = null
  }

  function sync(force = false): void {
    if (isDisposed) return
    if (!canSync()) {
      cancel()
      return
    }
    const state = read()
    if (state === undefined) {
      loseSight()
      return
    }
    const elapsed = clock.monotonic() - sentAt
    if (!force && !isUnverified) {
      // Compared by identity; an unchanged state is repeated after a minute, an unchanged null is
      // not.
      if (state === sent && (state === null || elapsed < REPEAT_AFTER_MS)) return
      if (state !== null && elapsed < SHORTEST_SPACING_MS) {
        // A change 300 ms after the last send waits 700 ms; later ones share that timer, which
        // reads afresh when it fires.
        timer ??= clock.setTimeout(later, SHORTEST_SPACING_MS - elapsed)
        return
      }
    }
    cancel()
    target.setState(state)
    const outcome = state === null ? 'ended' : 'confirmed'
    log('debug', 'lifecycle', 'activity-local-sync', { outcome, recovered: isUnverified })
    sent = state
    sentAt = clock.monotonic()
    isUnverified = false
  }

  function loseSight(): void {
    // A change still waiting must not be shown after the stale mark.
    cancel()
    if (isUnverified) return
    isUnverified = true
    target.markStale()
    log('info', 'lifecycle', 'activity-unverified')
  }

  function later(): void {
    timer = null
    sync()
  }

  return {
    sync,
    dispose() {
      isDisposed = true
      cancel()
    },
  }
}
