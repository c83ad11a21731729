import { Listeners } from './listeners'

/** Listeners of one thing among many, such as a computer. A key without listeners leaves nothing behind. */
export class KeyedListeners<Args extends unknown[] = []> {
  private readonly sets = new Map<string, Listeners<Args>>()

  add(key: string, listener: (...args: Args) => void): () => void {
    const set = this.sets.get(key) ?? new Listeners<Args>()
    this.sets.set(key, set)
    const remove = set.add(listener)
    return () => {
      remove()
      if (set.size === 0 && this.sets.get(key) === set) this.sets.delete(key)
    }
  }

  emit(key: string, ...args: Args): void {
    this.sets.get(key)?.emit(...args)
  }

  /** Those of one key, for whoever must know them; see `Listeners`. */
  calls(key: string): ((...args: Args) => void)[] {
    return this.sets.get(key)?.calls() ?? []
  }

  keys(): IterableIterator<string> {
    return this.sets.keys()
  }
}
