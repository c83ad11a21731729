import { useCallback, useLayoutEffect, useRef, useState } from 'react'
import { waitForRemoteSync } from './superseded'

export interface RemoteSyncRequest {
  /** Why: the run reads it, the coordinator treats all alike. */
  reason: string
  /** Overtakes the running cycle, for what it reads is known to be outdated. */
  replaceMessages?: boolean
}

export interface RemoteSyncRun {
  reasons: string[]
  replaceMessages: boolean
  isStale: () => boolean
  signal: AbortSignal
  /** This run has already served the reason, so nothing need follow for it. */
  satisfy: (reason: string) => void
}

interface Pending {
  reasons: Set<string>
  replaceMessages: boolean
}

/** One read at a time for one owner; what is asked for meanwhile becomes a single read behind it. */
export function createRemoteSyncCoordinator(run: (cycle: RemoteSyncRun) => Promise<unknown>) {
  let context: unknown = null
  let generation = 0
  let pending: Pending | null = null
  let running: AbortController | null = null
  let drain: Promise<void> | null = null
  /** False as soon as nothing is pending: the promise itself settles a moment later, and a request between is a new one. */
  let isDraining = false

  const overtake = () => {
    generation += 1
    running?.abort()
    pending = null
  }

  async function cycle({ reasons, replaceMessages }: Pending): Promise<{ error: unknown } | null> {
    generation += 1
    const mine = generation
    const controller = new AbortController()
    const { signal } = controller
    running = controller
    const satisfy = (reason: string) => {
      if (generation !== mine || !pending) return
      pending.reasons.delete(reason)
      if (pending.reasons.size === 0 && !pending.replaceMessages) pending = null
    }
    const isStale = () => generation !== mine || signal.aborted
    try {
      await waitForRemoteSync(signal, () => {
        const work = run({ reasons: [...reasons], replaceMessages, isStale, signal, satisfy })
        // An overtaken run may still fail later, unheard.
        work.catch(() => undefined)
        return work
      })
      return null
    } catch (error) {
      const overtaken = isStale()
      controller.abort()
      return overtaken ? null : { error }
    } finally {
      if (running === controller) running = null
    }
  }

  async function drainPending() {
    let first: { error: unknown } | null = null
    while (pending) {
      const next = pending
      pending = null
      const failure = await cycle(next)
      first ??= failure
    }
    isDraining = false
    if (first) throw first.error
  }

  return {
    isRunning: () => isDraining,
    /** Another context (an account, a connection, "unmounted") makes everything under way worthless. */
    setContext(next: unknown) {
      if (next === context) return
      context = next
      overtake()
    },
    request({ reason, replaceMessages = false }: RemoteSyncRequest): Promise<void> {
      if (replaceMessages) overtake()
      pending ??= { reasons: new Set(), replaceMessages: false }
      pending.reasons.add(reason)
      pending.replaceMessages ||= replaceMessages
      if (drain && isDraining) return drain
      isDraining = true
      drain = drainPending()
      drain.catch(() => undefined)
      return drain
    },
  }
}

/** A coordinator that lives as long as its component and calls its latest run. */
export function useRemoteSyncCoordinator(run: (cycle: RemoteSyncRun) => Promise<unknown>, context: unknown) {
  const latest = useRef(run)
  const [coordinator] = useState(() => createRemoteSyncCoordinator((cycle) => latest.current(cycle)))
  useLayoutEffect(() => {
    latest.current = run
    coordinator.setContext(context)
  }, [coordinator, run, context])
  useLayoutEffect(() => () => coordinator.setContext('unmounted'), [coordinator])
  return useCallback((request: RemoteSyncRequest) => coordinator.request(request), [coordinator])
}
