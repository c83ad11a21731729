/*
 * Holds small maps of values by key, and mirrors them as one JSON text into an optional storage. A
 * change replaces the entry in memory at once, tells the listeners and starts a delayed write;
 * further changes push that write back. Before a delayed write the stored text is read and merged
 * under what is in memory, so early changes do not wipe older ones. The order of the entries map
 * is the order of their last change, and trimming removes from its front.
 */
import { type Clock, systemClock, type Timer } from '@/lib/clock'
import { Listeners } from '@/lib/listeners'
import { asRecord } from '@/lib/read-record'
import { createSerialQueue } from '@/lib/serial-queue'
import { RICH_ID } from './rich-answer-nodes'
import { isRichValue, type RichValue } from './rich-answer-values'

const MAX_ENTRIES = 256
const MAX_STORED_LENGTH = 524_288
const MAX_MEMBERS = 2_048
/**
 * Lengths are counted in characters of the JSON text, not in bytes.
 */
const MAX_ENTRY_LENGTH = 65_536
const WRITE_DELAY_MS = 200

/** The values of one rich block by slot, or the receipt of something sent. */
export type RichInteractionEntry = ReadonlyMap<string, RichValue>

export interface RichInteractionStorage {
  read(): Promise<string | null | undefined>
  write(text: string): Promise<void>
  writeSync?(text: string): void
}

/**
 * One shared empty map, so that asking for an unknown key returns the same object each time.
 */
const NOTHING: RichInteractionEntry = new Map()
/**
 * Object.fromEntries defines own properties, so even a member called __proto__ reaches the JSON
 * text.
 */
const asText = (entry: RichInteractionEntry) => JSON.stringify(Object.fromEntries(entry))

/** Keeps what people chose and sent in rich answers, also after a restart. */
export class RichInteractionMemory {
  private entries = new Map<string, RichInteractionEntry>()
  private readonly listeners = new Listeners()
  private readonly storage: RichInteractionStorage | undefined
  private readonly clock: Clock
  private readonly inOrder = createSerialQueue()
  private loading: Promise<void> | null = null
  private hasReadFailed = false
  private timer: Timer | null = null

  constructor(storage?: RichInteractionStorage, clock: Clock = systemClock) {
    this.storage = storage
    this.clock = clock
  }

  get(key: string): RichInteractionEntry {
    return this.entries.get(key) ?? NOTHING
  }

  subscribe(listener: () => void): () => void {
    return this.listeners.add(listener)
  }

  load(): Promise<void> {
    // The promise is kept, so callers that come together share one read and later ones do not read
    // again.
    this.loading ??= this.read()
    return this.loading
  }

  private async read(): Promise<void> {
    if (!this.storage) return
    let text: string | null | undefined
    try {
      text = await this.storage.read()
      this.hasReadFailed = false
    } catch {
      // A failed read is remembered rather than thrown: it must not look like an empty storage,
      // because a write would then replace entries nobody has seen.
      this.hasReadFailed = true
      return
    }
    const stored = text && text.length <= MAX_STORED_LENGTH ? parseStored(text) : null
    if (!stored) return
    // What was chosen while the storage was read is newer.
    for (const [key, entry] of this.entries) stored.set(key, new Map([...(stored.get(key) ?? NOTHING), ...entry]))
    this.entries = stored
    this.trim()
    this.listeners.emit()
  }

  /**
   * Adds members to those already under the key and returns what is in force afterwards. A result
   * that is too large is refused whole: the former entry comes back, and neither a write nor a
   * notice follows. The map is replaced and not changed, so one handed out earlier keeps its
   * values.
   */
  set(key: string, members: Iterable<readonly [string, RichValue]>): RichInteractionEntry {
    const entry = new Map([...this.get(key), ...members])
    if (entry.size > MAX_MEMBERS || asText(entry).length > MAX_ENTRY_LENGTH) return this.get(key)
    // A Map keeps the place of a key that is set again; deleting first moves it to the end, away
    // from trimming.
    this.entries.delete(key)
    this.entries.set(key, entry)
    this.trim()
    this.listeners.emit()
    if (this.storage) {
      this.cancelWrite()
      this.timer = this.clock.setTimeout(() => void this.flush(), WRITE_DELAY_MS)
    }
    return entry
  }

  serialize(): string {
    const entries = Array.from(this.entries, ([key, entry]) => [key, Object.fromEntries(entry)])
    return JSON.stringify({ version: 1, entries })
  }

  private trim(): void {
    // Computes the length of serialize() without building it: 26 characters for the empty frame,
    // plus one comma between neighbours. Two entries start at 27.
    let length = Math.max(0, this.entries.size - 1) + '{"version":1,"entries":[]}'.length
    // The 3 stands for the two brackets and the comma in ["key",{...}].
    const sizes = Array.from(this.entries, ([key, entry]) => JSON.stringify(key).length + asText(entry).length + 3)
    for (const size of sizes) length += size
    let index = 0
    for (const key of this.entries.keys()) {
      if (this.entries.size <= MAX_ENTRIES && length <= MAX_STORED_LENGTH) return
      this.entries.delete(key)
      // The sizes were taken in the same order as the keys, so the index stays in step while
      // entries go. The extra 1 is the comma that goes with the entry.
      length -= (sizes[index++] as number) + 1
    }
  }

  private cancelWrite(): void {
    this.clock.clearTimeout(this.timer)
    this.timer = null
  }

  flushSync(): void {
    this.cancelWrite()
    if (this.hasReadFailed) return
    try {
      this.storage?.writeSync?.(this.serialize())
    } catch {
      // The memory goes on without its storage.
    }
  }

  async flush(): Promise<void> {
    this.cancelWrite()
    await this.load()
    // Written over storage that could not be read, what is here would delete all that is there.
    if (this.hasReadFailed) {
      // load() would return the finished promise of the failed read, so a new read takes its place
      // here.
      this.loading = this.read()
      await this.loading
    }
    const { storage } = this
    if (!storage || this.hasReadFailed) return
    const text = this.serialize()
    // Writes go through a queue, so an older text cannot land after a newer one. A failed write is
    // swallowed and the entries stay in memory.
    await this.inOrder(() => storage.write(text)).catch(() => undefined)
  }

  clear(): void {
    this.entries.clear()
    this.listeners.emit()
  }
}

function parseStored(text: string): Map<string, RichInteractionEntry> | null {
  let record: Record<string, unknown> | null
  try {
    record = asRecord(JSON.parse(text))
  } catch {
    return null
  }
  if (record?.version !== 1 || !Array.isArray(record.entries)) return null
  const entries = new Map<string, RichInteractionEntry>()
  // The newest entries stand last, so a list that is too long loses its beginning.
  for (const item of record.entries.slice(-MAX_ENTRIES)) {
    const [key, value] = Array.isArray(item) ? item : []
    const members = asRecord(value)
    if (typeof key !== 'string' || !members) continue
    const kept = Object.entries(members).filter((member): member is [string, RichValue] => {
      return RICH_ID.test(member[0]) && isRichValue(member[1])
    })
    const entry = new Map(kept)
    // An oversized entry is skipped alone; the others still load.
    if (asText(entry).length <= MAX_ENTRY_LENGTH) entries.set(key, entry)
  }
  return entries
}
