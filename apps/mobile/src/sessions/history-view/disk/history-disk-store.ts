import { byteLength } from 'tamber-shared/reliable-frames'
import { asRecord, parseJson, readNumber, readText } from '@/lib/read-record'
import { createSerialQueue } from '@/lib/serial-queue'
import type { HistoryDiskIO } from './history-disk-io'

export const HISTORY_DISK_ITEM_BYTES = 8_388_608
/** Nothing is evicted: the system empties the folder when space runs out. */
export const HISTORY_DISK_BUDGET_BYTES = Number.POSITIVE_INFINITY

interface HistoryDiskIndexEntry {
  file: string
  bytes: number
  /** Last written or read. */
  accessed: number
}
type Index = Map<string, HistoryDiskIndexEntry>

const INDEX_FILE = 'index.json'
const VALUE_FILE = /^view-[a-z0-9-]+\.json$/

function readEntry(value: unknown): HistoryDiskIndexEntry | null {
  const record = asRecord(value)
  const file = readText(record?.file)
  const bytes = readNumber(record?.bytes, Number.MIN_VALUE)
  const accessed = readNumber(record?.accessed)
  return file && VALUE_FILE.test(file) && bytes !== null && accessed !== null ? { file, bytes, accessed } : null
}

/**
 * Texts under keys, each in a file of its own beside an index. Whoever reads or writes gives a check that is asked again
 * after every wait, so that a text never reaches or leaves another account.
 */
export class HistoryDiskStore {
  private readonly io: HistoryDiskIO
  private readonly budget: number
  private readonly enqueue = createSerialQueue()
  private entries: Index | null = null
  private epoch = 0

  constructor(io: HistoryDiskIO, budget = HISTORY_DISK_BUDGET_BYTES) {
    this.io = io
    this.budget = budget
  }

  /** Reads the index, so that the first value is found without it. */
  prepare(): Promise<void> {
    return this.run(async () => undefined)
  }

  async read(key: string, check: () => boolean): Promise<string | null> {
    const isCurrent = this.currency(check)
    try {
      return await this.run(async (entries) => {
        const entry = isCurrent() ? entries.get(key) : undefined
        if (!entry || entry.bytes > HISTORY_DISK_ITEM_BYTES) return null
        const text = await this.io.read(entry.file)
        if (!isCurrent()) return null
        if (text === null) entries.delete(key)
        else entry.accessed = Date.now()
        if (text === null || Number.isFinite(this.budget)) await this.writeIndex(entries)
        return text
      })
    } catch {
      return null
    }
  }

  /** True when the text is stored and may be. */
  async write(key: string, text: string, check: () => boolean): Promise<boolean> {
    if (text.length > HISTORY_DISK_ITEM_BYTES) return false
    const isCurrent = this.currency(check)
    const bytes = byteLength(text)
    try {
      return await this.run(async (entries) => {
        if (!isCurrent() || bytes > Math.min(this.budget, HISTORY_DISK_ITEM_BYTES)) return false
        const file = `view-${Date.now().toString(36)}-${Math.random().toString(36).slice(2)}.json`
        await this.io.write(file, text)
        if (!isCurrent()) {
          await this.io.remove(file)
          return false
        }
        const next = new Map(entries)
        const replaced = entries.get(key)
        next.set(key, { file, bytes, accessed: Date.now() })
        const obsolete = [...(replaced ? [replaced.file] : []), ...this.evict(next, key)]
        try {
          await this.writeIndex(next)
        } catch (error) {
          await this.io.remove(file).catch(() => undefined)
          throw error
        }
        this.entries = next
        for (const name of obsolete) await this.io.remove(name)
        return isCurrent()
      })
    } catch {
      return false
    }
  }

  /** Also gives up every read and write that was begun before. */
  clear(match: (key: string) => boolean = () => true): Promise<void> {
    this.epoch++
    return this.run(async (entries) => {
      for (const [key, { file }] of [...entries]) {
        if (!match(key)) continue
        await this.io.remove(file)
        entries.delete(key)
      }
      await this.writeIndex(entries)
    })
  }

  private currency(check: () => boolean): () => boolean {
    const { epoch } = this
    return () => epoch === this.epoch && check()
  }

  /** One operation at a time; after a failure the index is read again, since nobody knows what reached the disk. */
  private run<Result>(work: (entries: Index) => Promise<Result>): Promise<Result> {
    return this.enqueue(async () => {
      try {
        this.entries ??= await this.loadIndex()
        return await work(this.entries)
      } catch (error) {
        this.entries = null
        throw error
      }
    })
  }

  private async loadIndex(): Promise<Index> {
    const text = await this.io.read(INDEX_FILE).catch(() => null)
    const files = new Set(await this.io.files())
    const entries: Index = new Map()
    for (const [key, value] of Object.entries(asRecord(parseJson(text ?? '')) ?? {})) {
      const entry = readEntry(value)
      if (entry && files.has(entry.file)) entries.set(key, entry)
    }
    const known = new Set([INDEX_FILE, ...[...entries.values()].map(({ file }) => file)])
    for (const file of files) if (!known.has(file)) await this.io.remove(file)
    return entries
  }

  private writeIndex(entries: Index): Promise<void> {
    return this.io.write(INDEX_FILE, JSON.stringify(Object.fromEntries(entries)))
  }

  /** Drops what was not needed for the longest time until the rest fits; gives the files to remove. */
  private evict(entries: Index, written: string): string[] {
    let total = 0
    for (const { bytes } of entries.values()) total += bytes
    const files: string[] = []
    for (const [key, { bytes, file }] of [...entries].sort(([, a], [, b]) => a.accessed - b.accessed)) {
      if (total <= this.budget) break
      if (key === written) continue
      entries.delete(key)
      files.push(file)
      total -= bytes
    }
    return files
  }
}

const MAX_DEPTH = 64

/** A generous estimate of a value's JSON size, for refusing it before it is written out. Unbounded beyond the limit. */
export function historyValueBytes(value: unknown, limit: number, depth = 0): number {
  if (limit <= 0 || depth > MAX_DEPTH) return Number.POSITIVE_INFINITY
  if (typeof value === 'string') return 2 + 6 * value.length
  if (typeof value !== 'object' || value === null) return 32
  let total = 16
  const add = (member: unknown) => {
    total += historyValueBytes(member, limit - total, depth + 1) + 16
    return total <= limit
  }
  const members: Iterable<unknown> = value instanceof Map || !(Symbol.iterator in value) ? pairs(value) : (value as [])
  for (const member of members) if (!add(member)) return Number.POSITIVE_INFINITY
  return total > limit ? Number.POSITIVE_INFINITY : total
}

function* pairs(value: object): Iterable<unknown> {
  for (const pair of value instanceof Map ? value : Object.entries(value)) yield* pair
}
