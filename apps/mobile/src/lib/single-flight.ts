/** Joins callers of one key onto the work that already runs for it. */
export class SingleFlight<Key, Result> {
  private readonly running = new Map<Key, Promise<Result>>()

  has(key: Key): boolean {
    return this.running.has(key)
  }

  run(key: Key, work: () => Promise<Result>): Promise<Result> {
    const joined = this.running.get(key)
    if (joined) return joined
    const flight = Promise.resolve()
      .then(work)
      .finally(() => {
        if (this.running.get(key) === flight) this.running.delete(key)
      })
    this.running.set(key, flight)
    return flight
  }

  /** Later callers start anew; those who wait keep their result. */
  forget(key: Key): void {
    this.running.delete(key)
  }

  clear(): void {
    this.running.clear()
  }
}
