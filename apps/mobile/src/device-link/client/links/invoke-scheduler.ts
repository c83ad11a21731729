/*
 * Queues requests per computer and starts them as slots come free. `run` puts a job into its group
 * and drains the group; a finished job, an expiry timer or a cancellation drains it again, and
 * each drain starts jobs until `next` finds none that may go. A waiting job sits in `queue` with a
 * live timer, a started one in `running` without. Groups are dropped once idle, and reports to the
 * observer are built from the same groups.
 */
import type { InvokePriority } from 'tamber-shared/invoke-policy'
import { parseSharedTaskPeer } from '@/labels/computers/scoped-peers'
import { type Clock, systemClock, type Timer } from '@/lib/clock'
import { DeviceLinkError } from '../device-link-error'
import { diagnosticChannel, diagnosticRef } from '../diagnostics/stall-diagnostics'

/**
 * Each limit is compared with everything that runs in the group, not with jobs of its own
 * priority. Once twelve run, only interactive jobs may take the last two slots.
 */
const MAX_RUNNING = { interactive: 14, foreground: 12, background: 12 } as const
/**
 * Counted among background jobs alone, on top of the overall limit above.
 */
const MAX_RUNNING_BACKGROUND = 4
const MAX_RUNNING_BACKGROUND_UNDER_PRESSURE = 1
/**
 * Compared with the length of the whole queue. With 100 jobs waiting, a background request is
 * refused while a foreground one still gets in.
 */
const MAX_QUEUED = { interactive: 128, foreground: 128, background: 96 } as const
const SLOW_START_MS = 1000
const SUMMARY_ROWS = 3

export interface InvokeDiagnostic {
  channel: string
  /** Request id. */
  request: string
  source?: string
}
export type AdmissionReason = 'full' | 'expired' | 'slow'

export interface InvokeSummary {
  top: {
    channel: string
    priority: InvokePriority
    source: string
    count: number
    oldestMs: number
    request: string
  }[]
  /**
   * How many groups fell outside the rows in `top`; not a number of requests.
   */
  omittedGroups: number
}
export interface SchedulerSnapshot {
  active: number
  backgroundActive: number
  queued: number
  running: InvokeSummary
  waiting: InvokeSummary
}
export interface AdmissionDetails extends SchedulerSnapshot {
  channel: string
  request: string
  source: string
  /**
   * Absent for `full`, where the request never waited.
   */
  waitMs?: number
}

export interface InvokeSchedulerOptions {
  /** Whether traffic towards this peer is piling up already. */
  isPressured?: (peerId: string) => boolean
  observe?: (peerId: string, reason: AdmissionReason, details: AdmissionDetails) => void
  clock?: Clock
}

interface Job {
  peerId: string
  priority: InvokePriority
  diagnostic: Required<InvokeDiagnostic>
  /**
   * Wall clock, unlike `since`, so that time spent asleep counts towards the expiry.
   */
  createdAt: number
  /** Monotonic: when it began to wait, then when it started. */
  since: number
  expiryMs: number
  expiry: Timer
  /**
   * Settles the caller's promise itself and does not reject, so the slot is given back after a
   * failure too.
   */
  begin: () => Promise<unknown>
  fail: (error: Error) => void
}

/** All that is under way to one computer. */
interface Group {
  running: Set<Job>
  queue: Job[]
}

/**
 * Decides which requests to a computer go out now. A slow or silent computer holds up its own queue only, what a person
 * waits for overtakes what merely refreshes a screen, and what waited too long fails unsent.
 */
export class InvokeScheduler {
  private readonly groups = new Map<string, Group>()
  private readonly isPressured: (peerId: string) => boolean
  private readonly observe: InvokeSchedulerOptions['observe']
  private readonly clock: Clock

  constructor(options: InvokeSchedulerOptions = {}) {
    this.isPressured = options.isPressured ?? (() => false)
    this.observe = options.observe
    this.clock = options.clock ?? systemClock
  }

  /** The task's result, once it had its turn. True and false stand for background and foreground. */
  run<Result>(
    peerId: string,
    priority: InvokePriority | boolean,
    expiryMs: number,
    task: () => Promise<Result>,
    diagnostic: InvokeDiagnostic,
  ): Promise<Result> {
    const rank = typeof priority === 'string' ? priority : priority ? 'background' : 'foreground'
    const key = groupKey(peerId)
    const group = this.groups.get(key) ?? { running: new Set(), queue: [] }
    const named = { ...diagnostic, source: diagnostic.source ?? 'client' }
    if (group.queue.length >= MAX_QUEUED[rank]) {
      this.report(peerId, 'full', named)
      return Promise.reject(new DeviceLinkError('BACKPRESSURE', 'local remote invoke queue is full'))
    }
    // Stored only after admission; `drain` takes it out again when nothing runs or waits.
    this.groups.set(key, group)
    return new Promise<Result>((resolve, reject) => {
      const job: Job = {
        peerId,
        priority: rank,
        diagnostic: named,
        createdAt: this.clock.now(),
        since: this.clock.monotonic(),
        expiryMs,
        expiry: this.clock.setTimeout(() => {
          // Expired first and removed after, so the report still counts this job as waiting. The
          // drain then drops the group if it was the last one.
          this.expire(job)
          group.queue = group.queue.filter((other) => other !== job)
          this.drain(key, group)
        }, expiryMs),
        begin: async () => {
          try {
            resolve(await task())
          } catch (error) {
            reject(error)
          }
        },
        fail: reject,
      }
      group.queue.push(job)
      // With a free slot the task starts within this very call, and its expiry timer is cleared at
      // once.
      this.drain(key, group)
    })
  }

  /** Fails what waits for exactly this peer; what runs goes on. */
  cancel(peerId: string, error: DeviceLinkError): void {
    // A shared task's group is that of its computer, so the exact peer must be compared or other
    // waiting requests would fail too.
    const key = groupKey(peerId)
    const group = this.groups.get(key)
    if (group) this.failQueued(key, group, error, (job) => job.peerId !== peerId)
  }

  /** Fails everything that waits, except for the peers that `keep` accepts. */
  clear(error: DeviceLinkError, keep: (peerId: string) => boolean = () => false): void {
    // Iterates over a copy because draining can delete groups from the map.
    for (const [key, group] of [...this.groups]) this.failQueued(key, group, error, (job) => keep(job.peerId))
  }

  snapshot(peerId: string): SchedulerSnapshot {
    const group = this.groups.get(groupKey(peerId))
    const running = [...(group?.running ?? [])]
    const queue = group?.queue ?? []
    return {
      active: running.length,
      backgroundActive: running.filter((job) => job.priority === 'background').length,
      queued: queue.length,
      running: this.summarize(running),
      waiting: this.summarize(queue),
    }
  }

  report(peerId: string, reason: AdmissionReason, diagnostic: InvokeDiagnostic, waitMs?: number): void {
    if (!this.observe) return
    try {
      this.observe(peerId, reason, {
        ...this.snapshot(peerId),
        channel: diagnosticChannel(diagnostic.channel),
        request: diagnosticRef(diagnostic.request),
        source: diagnostic.source ?? 'client',
        waitMs,
      })
    } catch {
      // An observer's fault is not the request's.
    }
  }

  private failQueued(key: string, group: Group, error: DeviceLinkError, keep: (job: Job) => boolean): void {
    // The queue is replaced before any caller hears of a failure, and each job gets an error
    // object of its own.
    const failed = group.queue.filter((job) => !keep(job))
    group.queue = group.queue.filter(keep)
    for (const job of failed) {
      this.clock.clearTimeout(job.expiry)
      job.fail(new DeviceLinkError(error.code, error.message))
    }
    this.drain(key, group)
  }

  private drain(key: string, group: Group): void {
    // Asks `next` afresh after each start: a job found expired there takes no slot, so another may
    // follow.
    for (let job = this.next(group); job; job = this.next(group)) {
      const started = job
      group.queue = group.queue.filter((other) => other !== started)
      this.start(key, group, started)
    }
    const isIdle = group.running.size === 0 && group.queue.length === 0
    // A late callback may still hold a group that was already replaced under this key; the newer
    // one must stay.
    if (isIdle && this.groups.get(key) === group) this.groups.delete(key)
  }

  private next(group: Group): Job | undefined {
    // The oldest waiting job of that priority, or undefined when none waits or the group is too
    // full for it.
    const first = (priority: InvokePriority) =>
      group.running.size < MAX_RUNNING[priority] ? group.queue.find((job) => job.priority === priority) : undefined
    const urgent = first('interactive') ?? first('foreground')
    if (urgent) return urgent
    const background = first('background')
    if (!background) return undefined
    const running = [...group.running].filter((job) => job.priority === 'background').length
    const limit = this.isPressured(background.peerId) ? MAX_RUNNING_BACKGROUND_UNDER_PRESSURE : MAX_RUNNING_BACKGROUND
    return running < limit ? background : undefined
  }

  private start(key: string, group: Group, job: Job): void {
    this.clock.clearTimeout(job.expiry)
    // Timers stand still while the device sleeps; the wall clock does not.
    if (this.clock.now() - job.createdAt >= job.expiryMs) {
      this.expire(job)
      return
    }
    const now = this.clock.monotonic()
    // Taken before `since` is reset, which from here on measures how long the job has been
    // running.
    const waitMs = now - job.since
    job.since = now
    // Added before the slow report, so that its snapshot already counts this job as running.
    group.running.add(job)
    if (waitMs >= SLOW_START_MS) this.report(job.peerId, 'slow', job.diagnostic, waitMs)
    void job.begin().then(() => {
      group.running.delete(job)
      this.drain(key, group)
    })
  }

  private expire(job: Job): void {
    // Does not touch the queue; removing the job is up to the caller.
    this.report(job.peerId, 'expired', job.diagnostic, this.clock.monotonic() - job.since)
    job.fail(new DeviceLinkError('BACKPRESSURE', 'remote invoke expired before dispatch'))
  }

  private summarize(jobs: Job[]): InvokeSummary {
    const now = this.clock.monotonic()
    const groups = new Map<string, InvokeSummary['top'][number]>()
    for (const job of jobs) {
      const { priority, diagnostic } = job
      const channel = diagnosticChannel(diagnostic.channel)
      const key = JSON.stringify([channel, priority, diagnostic.source])
      const ageMs = Math.round(now - job.since)
      const row = groups.get(key)
      // The count grows for each job, but the row is rewritten only for an older one. Ages 200 and
      // then 500 give count 2, oldest 500 and the second job's request id.
      if (row) row.count++
      if (row && row.oldestMs >= ageMs) continue
      const request = diagnosticRef(diagnostic.request)
      groups.set(key, {
        channel,
        priority,
        source: diagnostic.source,
        count: row?.count ?? 1,
        oldestMs: ageMs,
        request,
      })
    }
    // Oldest group first, the larger one on a tie. Five groups give three rows and `omittedGroups`
    // 2.
    const rows = [...groups.values()].sort((a, b) => b.oldestMs - a.oldestMs || b.count - a.count)
    return { top: rows.slice(0, SUMMARY_ROWS), omittedGroups: Math.max(0, rows.length - SUMMARY_ROWS) }
  }
}

/** All shared tasks of one computer load the same computer; provider shares are limited by themselves. */
function groupKey(peerId: string): string {
  return parseSharedTaskPeer(peerId)?.deviceId ?? peerId
}
