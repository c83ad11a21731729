import { type Clock, systemClock, type Timer } from '@/lib/clock'
import { DeviceLinkError } from '../../client/device-link-error'

export const LOW_PRIORITY_READ_MAX_ACTIVE = 4
export const LOW_PRIORITY_READ_MAX_WAIT_MS = 15_000
const MAX_WAITING = 256

const LOW_PRIORITY_CHANNELS: ReadonlySet<string> = new Set([
  'git-context:pr-refs:list',
  'git-context:pr-status',
  'git-context:mr-status',
  'tamber:remote-resources:manifest',
  'tamber:remote-resources:list',
])
export const isLowPriorityRead = (channel: string): boolean => LOW_PRIORITY_CHANNELS.has(channel)

interface WaitingRead {
  key: string | null
  task: () => Promise<unknown>
  queuedAt: number
  expiry: Timer
  waiters: { resolve: (value: unknown) => void; reject: (error: unknown) => void }[]
}

export interface LowPriorityReadGate {
  /** Reads with the same key that still wait share one run; null is never shared. */
  run<Result>(key: string | null, task: () => Promise<Result>): Promise<Result>
}

/** Keeps decorations, such as the state of pull requests, from crowding out what the user waits for. */
export function createLowPriorityReadGate(
  maxActive = LOW_PRIORITY_READ_MAX_ACTIVE,
  maxWaitMs = LOW_PRIORITY_READ_MAX_WAIT_MS,
  clock: Clock = systemClock,
): LowPriorityReadGate {
  const waiting: WaitingRead[] = []
  const byKey = new Map<string, WaitingRead>()
  let active = 0

  const leaveQueue = (read: WaitingRead) => {
    waiting.splice(waiting.indexOf(read), 1)
    if (read.key !== null) byKey.delete(read.key)
    clock.clearTimeout(read.expiry)
  }
  const expire = (read: WaitingRead) => {
    const error = new DeviceLinkError('BACKPRESSURE', 'low-priority read waited too long for a slot')
    for (const waiter of read.waiters) waiter.reject(error)
  }
  const start = (read: WaitingRead) => {
    active += 1
    Promise.resolve()
      .then(read.task)
      .then(
        (value) => read.waiters.forEach((waiter) => void waiter.resolve(value)),
        (error) => read.waiters.forEach((waiter) => void waiter.reject(error)),
      )
      .finally(() => {
        active -= 1
        pump()
      })
  }
  const pump = () => {
    while (active < maxActive) {
      const next = waiting[0]
      if (!next) return
      leaveQueue(next)
      // The timer may be late: a phone that slept runs this first.
      if (clock.now() - next.queuedAt >= maxWaitMs) expire(next)
      else start(next)
    }
  }

  return {
    run<Result>(key: string | null, task: () => Promise<Result>) {
      return new Promise<Result>((resolve, reject) => {
        const waiter = { resolve: resolve as (value: unknown) => void, reject }
        const joined = key === null ? undefined : byKey.get(key)
        if (joined) {
          joined.waiters.push(waiter)
          return
        }
        if (waiting.length >= MAX_WAITING) {
          reject(new DeviceLinkError('BACKPRESSURE', 'too many low-priority reads queued'))
          return
        }
        const read: WaitingRead = {
          key,
          task,
          queuedAt: clock.now(),
          expiry: clock.setTimeout(() => {
            leaveQueue(read)
            expire(read)
          }, maxWaitMs),
          waiters: [waiter],
        }
        waiting.push(read)
        if (key !== null) byKey.set(key, read)
        pump()
      })
    },
  }
}
