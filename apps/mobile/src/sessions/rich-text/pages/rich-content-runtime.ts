import { type Clock, systemClock, type Timer } from '@/lib/clock'
import { LruCache } from '@/lib/lru-cache'

const FIRST_GRANT_MS = 40
const NEXT_GRANT_MS = 100
const QUIET_AFTER_SCROLL_MS = 180
const MAX_BYTES = 8 * 1024 * 1024
const MAX_ENTRY_BYTES = 2 * 1024 * 1024
const MAX_ENTRIES = 100

/** Lets the heavy things of one list, such as diagrams and formulas, appear one after the other and never mid-scroll. */
export class RichContentRuntime {
  private readonly maxEntryBytes: number
  private readonly cache: LruCache<string, string>
  private readonly clock: Clock
  private readonly jobs = new Set<() => void>()
  private quietUntil = 0
  private timer: Timer | null = null

  constructor(maxBytes = MAX_BYTES, clock: Clock = systemClock) {
    this.maxEntryBytes = Math.min(maxBytes, MAX_ENTRY_BYTES)
    this.cache = new LruCache({ maxEntries: MAX_ENTRIES, maxBytes, sizeOf: bytesOf })
    this.clock = clock
  }

  /** Runs the job when its turn comes; the returned function gives the turn up. */
  request(job: () => void): () => void {
    this.jobs.add(job)
    this.schedule()
    return () => void this.jobs.delete(job)
  }

  readonly onScroll = (): void => {
    this.quietUntil = this.clock.now() + QUIET_AFTER_SCROLL_MS
    this.clock.clearTimeout(this.timer)
    this.timer = null
    this.schedule()
  }

  get(key: string): string | undefined {
    return this.cache.get(key)
  }

  /** False when the value is too large to keep. */
  set(key: string, value: string): boolean {
    if (bytesOf(value, key) > this.maxEntryBytes) return false
    this.cache.set(key, value)
    return true
  }

  delete(key: string): void {
    this.cache.delete(key)
  }

  clear(): void {
    this.clock.clearTimeout(this.timer)
    this.timer = null
    this.jobs.clear()
    this.cache.clear()
    this.quietUntil = 0
  }

  private schedule(): void {
    if (this.timer || this.jobs.size === 0) return
    const delay = Math.max(FIRST_GRANT_MS, this.quietUntil - this.clock.now())
    this.timer = this.clock.setTimeout(() => this.grant(), delay)
  }

  private grant(): void {
    this.timer = null
    const [job] = this.jobs
    this.quietUntil = this.clock.now() + NEXT_GRANT_MS
    try {
      if (job) {
        this.jobs.delete(job)
        job()
      }
    } catch {
      // Its own fault; the others still get their turn.
    }
    this.schedule()
  }
}

const bytesOf = (value: string, key: string) => 2 * (key.length + value.length)
