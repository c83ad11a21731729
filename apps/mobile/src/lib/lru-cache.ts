export interface LruLimits<Key, Value> {
  maxEntries?: number
  maxBytes?: number
  sizeOf?: (value: Value, key: Key) => number
  onEvict?: (key: Key, value: Value) => void
}

/** Keeps what was used last, within a count and a size. A value larger than the whole budget is not kept. */
export class LruCache<Key, Value> {
  private readonly entries = new Map<Key, { value: Value; bytes: number }>()
  private readonly limits: LruLimits<Key, Value>
  private total = 0

  constructor(limits: LruLimits<Key, Value>) {
    this.limits = limits
  }

  get size(): number {
    return this.entries.size
  }
  get bytes(): number {
    return this.total
  }

  get(key: Key): Value | undefined {
    const entry = this.entries.get(key)
    if (!entry) return undefined
    this.entries.delete(key)
    this.entries.set(key, entry)
    return entry.value
  }

  /** Reads without counting as use. */
  peek(key: Key): Value | undefined {
    return this.entries.get(key)?.value
  }

  has(key: Key): boolean {
    return this.entries.has(key)
  }

  set(key: Key, value: Value): void {
    this.delete(key)
    const bytes = this.limits.sizeOf?.(value, key) ?? 0
    const { maxEntries = Number.POSITIVE_INFINITY, maxBytes = Number.POSITIVE_INFINITY } = this.limits
    // It would push out everything else and still not fit.
    if (bytes > maxBytes) {
      this.limits.onEvict?.(key, value)
      return
    }
    this.entries.set(key, { value, bytes })
    this.total += bytes
    for (const [oldest, entry] of this.entries) {
      if (this.entries.size <= maxEntries && this.total <= maxBytes) break
      this.delete(oldest)
      this.limits.onEvict?.(oldest, entry.value)
    }
  }

  delete(key: Key): boolean {
    const entry = this.entries.get(key)
    if (!entry) return false
    this.total -= entry.bytes
    return this.entries.delete(key)
  }

  clear(): void {
    this.entries.clear()
    this.total = 0
  }

  /** Oldest use first. */
  keys(): IterableIterator<Key> {
    return this.entries.keys()
  }
}
