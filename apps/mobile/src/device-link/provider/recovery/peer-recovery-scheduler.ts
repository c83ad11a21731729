import { type Clock, systemClock, type Timer } from '@/lib/clock'

export type PeerRecoveryPhase = 'idle' | 'running' | 'waiting' | 'paused'
export interface PeerRecoveryResult {
  retry: boolean
  /** When to run again; without it, after growing pauses. */
  afterMs?: number
}
export type PeerRecoveryTask = (deviceId: string) => Promise<PeerRecoveryResult>

const RETRY_BASE_MS = 1_000
const RETRY_MAX_MS = 15_000

interface Job {
  phase: 'running' | 'waiting' | 'paused'
  attempts: number
  /** Asked for again while it ran: what it saw may be old by now. */
  again: boolean
  timer: Timer | null
}

/** One run at a time for each computer, repeated with growing pauses while the run asks for it. */
export class PeerRecoveryScheduler {
  private readonly jobs = new Map<string, Job>()
  private readonly task: PeerRecoveryTask
  private readonly clock: Clock
  private paused = false

  constructor(task: PeerRecoveryTask, clock: Clock = systemClock) {
    this.task = task
    this.clock = clock
  }

  /** Runs now, or once more after the run under way. Ends a pause, also for those held back by it. */
  request(deviceId: string): void {
    if (!deviceId) return
    const held = this.paused ? [...this.jobs].filter(([, job]) => job.phase === 'paused').map(([id]) => id) : []
    this.paused = false
    for (const id of new Set([...held, deviceId])) {
      const job = this.jobs.get(id)
      if (job?.phase === 'running') job.again = true
      else this.run(id)
    }
  }

  cancel(deviceId: string): void {
    this.clock.clearTimeout(this.jobs.get(deviceId)?.timer)
    this.jobs.delete(deviceId)
  }

  /** Nothing starts until the next request; runs under way end by themselves. */
  pause(): void {
    this.paused = true
    for (const job of this.jobs.values()) {
      if (job.phase !== 'waiting') continue
      this.clock.clearTimeout(job.timer)
      job.phase = 'paused'
    }
  }

  clear(): void {
    for (const deviceId of [...this.jobs.keys()]) this.cancel(deviceId)
    this.paused = false
  }

  getSnapshot(deviceId: string): { phase: PeerRecoveryPhase } {
    return { phase: this.jobs.get(deviceId)?.phase ?? 'idle' }
  }

  private run(deviceId: string): void {
    const attempts = this.jobs.get(deviceId)?.attempts ?? 0
    this.cancel(deviceId)
    const job: Job = { phase: 'running', attempts, again: false, timer: null }
    this.jobs.set(deviceId, job)
    // Later, so that one event that asks for many computers has said all it has to say.
    void Promise.resolve()
      .then(() => this.task(deviceId))
      .catch(() => ({ retry: false }))
      .then((result) => {
        if (this.jobs.get(deviceId) === job) this.finish(deviceId, job, result)
      })
  }

  private finish(deviceId: string, job: Job, { retry, afterMs }: PeerRecoveryResult): void {
    if (!retry && !job.again) {
      this.jobs.delete(deviceId)
      return
    }
    if (this.paused) {
      job.phase = 'paused'
      return
    }
    if (job.again) {
      job.attempts = 0
      this.run(deviceId)
      return
    }
    job.phase = 'waiting'
    job.timer = this.clock.setTimeout(
      () => this.run(deviceId),
      afterMs ?? Math.min(RETRY_BASE_MS * 2 ** job.attempts++, RETRY_MAX_MS),
    )
  }
}
