import { Listeners } from './listeners'

/**
 * Values that the phone keeps of each computer, for the life of the process: one read at a time per computer, and an
 * answer that began before the computer was evicted changes nothing.
 */
export class DeviceStore<Value> {
  private readonly values = new Map<string, Value>()
  private readonly reads = new Map<string, Promise<Value>>()
  private readonly generations = new Map<string, number>()
  private readonly listeners = new Map<string, Listeners>()

  get(deviceId: string): Value | undefined {
    return this.values.get(deviceId)
  }

  set(deviceId: string, value: Value): void {
    this.values.set(deviceId, value)
    this.notify(deviceId)
  }

  generation(deviceId: string): number {
    return this.generations.get(deviceId) ?? 0
  }

  isReading(deviceId: string): boolean {
    return this.reads.has(deviceId)
  }

  /** The read that runs for this computer, else a new one. Its result is stored unless the computer was evicted meanwhile. */
  read(deviceId: string, load: () => Promise<Value>): Promise<Value> {
    const running = this.reads.get(deviceId)
    if (running) return running
    const started = this.generation(deviceId)
    const read = Promise.resolve()
      .then(load)
      .then((value) => {
        if (this.generation(deviceId) === started) this.set(deviceId, value)
        return value
      })
      .finally(() => {
        if (this.reads.get(deviceId) === read) this.reads.delete(deviceId)
      })
    this.reads.set(deviceId, read)
    return read
  }

  subscribe(deviceId: string, listener: () => void): () => void {
    const set = this.listeners.get(deviceId) ?? new Listeners()
    this.listeners.set(deviceId, set)
    const remove = set.add(listener)
    return () => {
      remove()
      if (set.size === 0 && this.listeners.get(deviceId) === set) this.listeners.delete(deviceId)
    }
  }

  /** Forgets the value and every answer still on its way. */
  evict(deviceId: string): void {
    const known = this.values.delete(deviceId)
    this.reads.delete(deviceId)
    this.generations.set(deviceId, this.generation(deviceId) + 1)
    if (known) this.notify(deviceId)
  }

  clear(): void {
    for (const deviceId of new Set([...this.values.keys(), ...this.reads.keys(), ...this.generations.keys()])) {
      this.evict(deviceId)
    }
  }

  deviceIds(): string[] {
    return [...this.values.keys()]
  }

  private notify(deviceId: string): void {
    this.listeners.get(deviceId)?.emit()
  }
}
