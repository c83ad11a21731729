/*
 * Reads metadata through a caller's fetch function and keeps the last good value as JSON text with
 * a deadline. Reads with the same scope key and kind share an entry and normally the request under
 * way. A kept copy steps in when signaling is unavailable, when the request fails in a passing way
 * or when it takes too long; a lasting failure removes it. Results are stored only while their
 * entry is still the one in the map, so invalidation also shuts out late answers. Count and size
 * limits push out entries that were not read lately.
 */
import { type Clock, systemClock } from '@/lib/clock'
import { later, type Moment, momentOf, msUntil } from './metadata-snapshot-expiry'
import { PROVIDER_METADATA_TRUST_MS } from './provider-metadata-continuity'

const MAX_ENTRIES = 256
const MAX_SNAPSHOT_CHARS = 4_194_304
const MAX_TOTAL_CHARS = 8_388_608
const REFRESH_WAIT_MS = 2_000

export interface MetadataReadScope {
  key: string
  /**
   * Asked before a read, after the fetch and before a copy is handed out. False makes the read
   * throw, so a value does not reach a caller whose scope has ended.
   */
  current: () => boolean
  signalingAvailable: () => boolean
  /** False: do not share a read that already runs. */
  joinPending?: boolean
  /**
   * Can shorten the standard trust time but not lengthen it; remainingTrustMs can then shorten the
   * result further.
   */
  validForMs?: number
  remainingTrustMs?: (value: unknown) => number | undefined
}
export interface MetadataReadResult<Value> {
  value: Value
  /** The kept copy instead of an answer of this read. */
  stale: boolean
  remainingMs: number
}
export interface MetadataContinuityOptions {
  /** Whether a failure passes by itself; any other takes the kept copy with it. */
  retryable: (error: unknown) => boolean
  onDenied?: (kind: string, error: unknown) => void
  refreshWaitMs?: number
  clock?: Clock
}

interface Entry {
  /**
   * Kept as text so that its length can be counted and each reader of the copy parses an object of
   * its own.
   */
  snapshot: { text: string; deadline: Moment } | null
  pending: Promise<MetadataReadResult<unknown>> | null
}

const scopeChanged = () => new Error('Metadata scope changed')
/**
 * NaN and infinite values give 0, which means no trust at all, rather than the maximum.
 */
const bounded = (ms: number, most: number) => (Number.isFinite(ms) ? Math.min(Math.max(0, ms), most) : 0)

/** Answers from a fresh read when it can, and from the last good value while that may still be trusted. */
export class MetadataContinuityReader {
  /** Least recently read first. */
  private readonly entries = new Map<string, Entry>()
  private readonly options: MetadataContinuityOptions
  private readonly clock: Clock

  constructor(options: MetadataContinuityOptions) {
    this.options = options
    this.clock = options.clock ?? systemClock
  }

  async read<Value>(
    scope: MetadataReadScope,
    kind: string,
    fetch: () => Value | Promise<Value>,
  ): Promise<MetadataReadResult<Value>> {
    if (!scope.current()) throw scopeChanged()
    // The JSON pair keeps key and kind apart whatever characters they hold, and lets invalidate
    // take them out again.
    const id = JSON.stringify([scope.key, kind])
    const entry = this.touch(id, scope.joinPending === false)
    // Without a place the read still runs, but it is neither shared nor kept, and no copy can
    // stand in for it.
    if (!entry) return this.fetchFresh(scope, fetch, () => {})
    const kept = () => this.kept<Value>(scope, id, entry)

    const known = kept()
    if (known && !scope.signalingAvailable()) return known
    if (!entry.pending) {
      const store = (value: unknown, deadline: Moment) => {
        // An entry that was invalidated or replaced during the fetch is no longer in the map and
        // must not be filled.
        if (this.entries.get(id) === entry) this.store(entry, value, deadline)
      }
      const read = this.fetchFresh(scope, fetch, store).catch((error) => {
        if (this.options.retryable(error)) {
          const copy = kept()
          if (copy) return copy
        } else {
          if (this.entries.get(id) === entry) this.entries.delete(id)
          if (scope.current()) this.reportDenied(kind, error)
        }
        throw error
      })
      entry.pending = read
      const settled = () => {
        // Runs after success and failure alike, so the next read starts a new request.
        if (entry.pending === read) entry.pending = null
      }
      read.then(settled, settled)
    }
    const pending = entry.pending as Promise<MetadataReadResult<Value>>
    // Without a copy there is nothing to fall back on, so the caller waits for as long as the
    // request takes.
    return known ? this.whicheverFirst(pending, kept) : pending
  }

  invalidate(scope: Pick<MetadataReadScope, 'key'>, kind?: string): void {
    for (const id of [...this.entries.keys()]) {
      const [key, entryKind] = JSON.parse(id) as [string, string]
      if (key === scope.key && (kind === undefined || kind === entryKind)) this.entries.delete(id)
    }
  }

  clear(): void {
    this.entries.clear()
  }

  /** Null when every place is taken by a read under way. */
  private touch(id: string, separate: boolean): Entry | null {
    let entry = this.entries.get(id)
    // The new entry takes over the snapshot and replaces the old one in the map. The older request
    // still answers its own callers, but can no longer store its value.
    if (entry?.pending && separate) entry = { snapshot: entry.snapshot, pending: null }
    if (!entry) {
      if (this.entries.size >= MAX_ENTRIES) {
        const idle = [...this.entries].find(([, other]) => !other.pending)
        if (!idle) return null
        this.entries.delete(idle[0])
      }
      entry = { snapshot: null, pending: null }
    }
    // A Map keeps insertion order, so deleting and setting again moves the entry to the end, and
    // the search above finds the least recently read idle one first.
    this.entries.delete(id)
    this.entries.set(id, entry)
    return entry
  }

  private kept<Value>(scope: MetadataReadScope, id: string, entry: Entry): MetadataReadResult<Value> | null {
    if (!scope.current()) throw scopeChanged()
    if (!entry.snapshot || this.entries.get(id) !== entry) return null
    const remainingMs = msUntil(entry.snapshot.deadline, this.clock)
    if (remainingMs > 0) return { value: JSON.parse(entry.snapshot.text) as Value, stale: true, remainingMs }
    entry.snapshot = null
    return null
  }

  private async fetchFresh<Value>(
    scope: MetadataReadScope,
    fetch: () => Value | Promise<Value>,
    store: (value: Value, deadline: Moment) => void,
  ): Promise<MetadataReadResult<Value>> {
    // Taken before the fetch, so that its duration counts against the trust: with 60 seconds of
    // trust, a fetch of 5 seconds leaves 55.
    const start = momentOf(this.clock)
    const most = bounded(scope.validForMs ?? PROVIDER_METADATA_TRUST_MS, PROVIDER_METADATA_TRUST_MS)
    const value = await fetch()
    if (!scope.current()) throw scopeChanged()
    const trust = bounded(scope.remainingTrustMs?.(value) ?? most, most)
    const deadline = later(start, trust)
    const remainingMs = Math.max(0, msUntil(deadline, this.clock))
    if (remainingMs > 0) store(value, deadline)
    return { value, stale: false, remainingMs }
  }

  private whicheverFirst<Value>(
    pending: Promise<MetadataReadResult<Value>>,
    kept: () => MetadataReadResult<Value> | null,
  ): Promise<MetadataReadResult<Value>> {
    return new Promise((resolve, reject) => {
      const timer = this.clock.setTimeout(() => {
        try {
          const copy = kept()
          // If the copy has expired by now, nothing is settled and the caller goes on waiting for
          // the request.
          if (copy) resolve(copy)
        } catch (error) {
          reject(error)
        }
      }, this.options.refreshWaitMs ?? REFRESH_WAIT_MS)
      pending.then(resolve, reject).finally(() => this.clock.clearTimeout(timer))
    })
  }

  private store(entry: Entry, value: unknown, deadline: Moment): void {
    // JSON.stringify gives undefined for a value such as undefined or a function, which then
    // cannot be kept.
    const text = JSON.stringify(value) as string | undefined
    // Dropped first, so that the old text is not added to the total. It also means that a value
    // too large to keep leaves no outdated copy behind.
    entry.snapshot = null
    if (text === undefined || text.length > MAX_SNAPSHOT_CHARS) return
    let total = text.length
    for (const other of this.entries.values()) total += other.snapshot?.text.length ?? 0
    for (const [id, other] of [...this.entries]) {
      // Three texts of 3,000,000 characters make 9,000,000, which is over the limit, so the least
      // recently read one goes and 6,000,000 remain.
      if (total <= MAX_TOTAL_CHARS) break
      if (other === entry) continue
      total -= other.snapshot?.text.length ?? 0
      other.snapshot = null
      // An entry with a request under way loses its text but keeps its place, so that the request
      // can still be shared and stored.
      if (!other.pending) this.entries.delete(id)
    }
    entry.snapshot = { text, deadline }
  }

  private reportDenied(kind: string, error: unknown): void {
    try {
      this.options.onDenied?.(kind, error)
    } catch {
      // The reader of the metadata learns of the failure itself.
    }
  }
}
