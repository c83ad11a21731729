type Subscribe = (listener: () => void) => () => void
interface Entry {
  subscribe: Subscribe
  notify: () => void
  stop: (() => void) | null
}

/** Subscriptions that rest together, while nobody sees what they would draw. */
export class PausableSubscriptions {
  private readonly entries = new Set<Entry>()
  private live: boolean

  constructor(enabled: boolean) {
    this.live = enabled
  }

  get enabled(): boolean {
    return this.live
  }

  /** Whoever is woken reads at once: it may have missed something. */
  setEnabled(enabled: boolean): void {
    if (this.live === enabled) return
    this.live = enabled
    for (const entry of [...this.entries]) {
      // A listener may have ended others of these, or the whole pass.
      if (this.live !== enabled) return
      if (!this.entries.has(entry)) continue
      entry.stop?.()
      entry.stop = enabled ? entry.subscribe(entry.notify) : null
      if (enabled) entry.notify()
    }
  }

  subscribe(subscribe: Subscribe, notify: () => void): () => void {
    const entry: Entry = { subscribe, notify, stop: this.live ? subscribe(notify) : null }
    this.entries.add(entry)
    return () => {
      if (!this.entries.delete(entry)) return
      entry.stop?.()
      entry.stop = null
    }
  }
}
