/** A set of callbacks that outlives any one of them: a failing listener never keeps the others from learning of a change. */
export class Listeners<Args extends unknown[] = [], Result = void> {
  private readonly callbacks = new Set<{ call: (...args: Args) => Result }>()

  get size(): number {
    return this.callbacks.size
  }

  /** Returns its own unsubscribe. The same function added twice is called twice. */
  add(call: (...args: Args) => Result): () => void {
    const entry = { call }
    this.callbacks.add(entry)
    return () => void this.callbacks.delete(entry)
  }

  /** Calls those subscribed at this moment, in order of subscription; one removed by an earlier one is skipped. */
  emit(...args: Args): void {
    for (const entry of [...this.callbacks]) {
      if (!this.callbacks.has(entry)) continue
      try {
        entry.call(...args)
      } catch {
        // Its own fault; whoever published the change cannot mend it.
      }
    }
  }

  /** Those subscribed at this moment, for whoever must know how each call went. */
  calls(): ((...args: Args) => Result)[] {
    return Array.from(this.callbacks, ({ call }) => call)
  }

  clear(): void {
    this.callbacks.clear()
  }
}
