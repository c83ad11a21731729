import { CodedError } from './coded-error'
import { KeyedListeners } from './keyed-listeners'

/** Starts a read. Once `isCurrent` says no, the answer is for its caller only. */
export type DeviceRead<Value> = (isCurrent: () => boolean) => Promise<Value>

/**
 * Values that the phone keeps of each computer, for the life of the process: one read at a time per computer, and an
 * answer that began before the computer was evicted changes nothing.
 */
export class DeviceStore<Value> {
  private readonly values = new Map<string, Value>()
  private readonly reads = new Map<string, { result: Promise<unknown>; generation: number }>()
  private readonly generations = new Map<string, number>()
  private readonly listeners = new KeyedListeners()
  private readonly supersededText: string

  constructor(supersededText = 'Read superseded') {
    this.supersededText = supersededText
  }

  get(deviceId: string): Value | undefined {
    return this.values.get(deviceId)
  }

  set(deviceId: string, value: Value): void {
    this.values.set(deviceId, value)
    this.listeners.emit(deviceId)
  }

  /** Moves whenever answers on their way became worthless. */
  generation(deviceId: string): number {
    return this.generations.get(deviceId) ?? 0
  }

  /** The read whose answer will count. */
  running(deviceId: string): Promise<unknown> | undefined {
    const read = this.reads.get(deviceId)
    return read?.generation === this.generation(deviceId) ? read.result : undefined
  }

  isReading(deviceId: string): boolean {
    return this.running(deviceId) !== undefined
  }

  /** The read that runs for this computer, else a new one. Its result is stored unless it was superseded meanwhile. */
  read(deviceId: string, load: DeviceRead<Value>): Promise<Value> {
    return this.share(deviceId, async (isCurrent) => {
      const value = await load(isCurrent)
      if (isCurrent()) this.set(deviceId, value)
      return value
    })
  }

  /** As `read`, but nothing is stored: the callers check the answer and `set` it themselves. */
  share<Result = Value>(deviceId: string, load: DeviceRead<Result>): Promise<Result> {
    const generation = this.generation(deviceId)
    const isCurrent = () => this.generation(deviceId) === generation
    const running = this.reads.get(deviceId) as { result: Promise<Result>; generation: number } | undefined
    if (running?.generation === generation) return running.result
    if (running) {
      // The computer still works on an invalidated read: asking again beside it would double its load.
      return running.result
        .then(
          () => undefined,
          () => undefined,
        )
        .then(() => {
          if (isCurrent()) return this.share(deviceId, load)
          throw new CodedError('SUPERSEDED', this.supersededText)
        })
    }
    const result = Promise.resolve()
      .then(() => load(isCurrent))
      .finally(() => {
        if (this.reads.get(deviceId)?.result === result) this.reads.delete(deviceId)
      })
    this.reads.set(deviceId, { result, generation })
    return result
  }

  subscribe(deviceId: string, listener: () => void): () => void {
    return this.listeners.add(deviceId, listener)
  }

  /** Drops the value alone; an answer on its way will still be stored. */
  remove(deviceId: string): void {
    if (this.values.delete(deviceId)) this.listeners.emit(deviceId)
  }

  /** Lets the running read answer its own callers only. The value stays, and the next read starts at once. */
  supersede(deviceId: string): void {
    this.reads.delete(deviceId)
    this.generations.set(deviceId, this.generation(deviceId) + 1)
  }

  /** The value is outdated, and so is the answer on its way; the next read waits until that one is through. */
  invalidate(deviceId: string): void {
    this.generations.set(deviceId, this.generation(deviceId) + 1)
    this.remove(deviceId)
  }

  /** Forgets the value and every answer still on its way. */
  evict(deviceId: string): void {
    this.supersede(deviceId)
    this.remove(deviceId)
  }

  clear(): void {
    for (const deviceId of this.deviceIds()) this.evict(deviceId)
  }

  /** Every computer that ever had a value, a read or a listener. */
  deviceIds(): string[] {
    const { values, reads, generations, listeners } = this
    return [...new Set([...values.keys(), ...reads.keys(), ...generations.keys(), ...listeners.keys()])]
  }
}
