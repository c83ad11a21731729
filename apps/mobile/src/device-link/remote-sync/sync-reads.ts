import { type Clock, systemClock } from '@/lib/clock'
import { withTransientRemoteRetry } from '../provider/transient-retry'
import { supersededError, waitForRemoteSync } from './superseded'

const SUBSCRIPTION_WAIT_MS = 2_000
const SUBSCRIPTION_POLL_MS = 50

interface Reader {
  signal: AbortSignal
  isStale: () => boolean
}

/** A read that is repeated through passing failures, but never begun again for somebody who has moved on. */
export function retryRemoteSyncRead<Result>({ signal, isStale }: Reader, read: () => Promise<Result>): Promise<Result> {
  const attempt = async () => {
    if (isStale()) throw supersededError()
    return waitForRemoteSync(signal, read)
  }
  return waitForRemoteSync(signal, () => withTransientRemoteRetry(attempt))
}

/** Waits a moment for a subscription to be known; it failing or taking long ends the wait without an error. */
export function waitForCachedSubscription(
  { signal }: Pick<Reader, 'signal'>,
  enabled: boolean,
  subscription: Promise<unknown>,
  isReady: () => boolean,
  clock: Clock = systemClock,
): Promise<void> {
  let failed = false
  const settled = subscription.catch(() => {
    failed = true
  })
  if (!enabled) return Promise.resolve()
  const deadline = clock.now() + SUBSCRIPTION_WAIT_MS
  let timer: ReturnType<Clock['setTimeout']> | null = null
  let isOver = false
  const stopPolling = () => {
    if (timer !== null) clock.clearTimeout(timer)
    timer = null
  }
  const wait = () =>
    new Promise<void>((resolve) => {
      const check = () => {
        if (isOver) return
        stopPolling()
        const left = deadline - clock.now()
        if (failed || isReady() || left <= 0) return resolve()
        timer = clock.setTimeout(check, Math.min(SUBSCRIPTION_POLL_MS, left))
      }
      check()
      void settled.then(check)
    })
  return waitForRemoteSync(signal, wait).finally(() => {
    isOver = true
    stopPolling()
  })
}

/** One new link for all readers that saw the same one fail. */
export function createRemoteSyncReopenCoordinator(reopen: () => Promise<unknown>) {
  let version = 0
  let last: { coveredFailureVersion: number; done: Promise<void> } | null = null
  return {
    captureVersion: () => version,
    reopenAfter(failureVersion: number): Promise<void> {
      if (last && last.coveredFailureVersion >= failureVersion) return last.done
      const target = version + 1
      const done = Promise.resolve()
        .then(reopen)
        .then(() => {
          version = target
        })
      const record = { coveredFailureVersion: failureVersion, done }
      last = record
      done.catch(() => {
        if (last === record) last = null
      })
      return done
    },
  }
}
