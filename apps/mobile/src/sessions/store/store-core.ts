import { Listeners } from '@/lib/listeners'

/** Versions, batches and listeners of the session store: every part of it reports its changes here. */
export class StoreCore {
  private readonly store = new Listeners()
  private readonly homeStatus = new Listeners()
  private readonly previews = new Map<string, Listeners>()
  private changedPreviews = new Set<string>()
  private allPreviewsChanged = false
  private homeStatusChanged = false
  private batchDepth = 0
  private emitPending = false
  storeVersion = 0
  messageVersion = 0
  homeStatusVersion = 0

  subscribe = (listener: () => void): (() => void) => this.store.add(listener)
  subscribeHomeStatus = (listener: () => void): (() => void) => this.homeStatus.add(listener)

  subscribePreview(sessionId: string, listener: () => void): () => void {
    const listeners = this.previews.get(sessionId) ?? new Listeners()
    this.previews.set(sessionId, listeners)
    const remove = listeners.add(listener)
    return () => {
      remove()
      if (listeners.size === 0 && this.previews.get(sessionId) === listeners) this.previews.delete(sessionId)
    }
  }

  /** Runs the changes with one notice at their end. */
  batch(change: () => void): void {
    this.batchDepth++
    try {
      change()
    } finally {
      this.batchDepth--
      if (this.batchDepth === 0 && this.emitPending) {
        this.emitPending = false
        this.emitNow()
      }
    }
  }

  emit(): void {
    if (this.batchDepth > 0) this.emitPending = true
    else this.emitNow()
  }

  notePreviewChange(sessionId: string): void {
    this.changedPreviews.add(sessionId)
  }

  /** Messages of this session changed, or, without one, perhaps of all. */
  bumpMessages(sessionId?: string): void {
    this.messageVersion++
    if (sessionId === undefined) this.allPreviewsChanged = true
    else this.changedPreviews.add(sessionId)
  }

  bumpHomeStatus(): void {
    this.homeStatusVersion++
    this.homeStatusChanged = true
  }

  private emitNow(): void {
    // Reset first: a listener may write to the store, which is news of its own.
    const { allPreviewsChanged, changedPreviews, homeStatusChanged } = this
    this.allPreviewsChanged = false
    this.changedPreviews = new Set()
    this.homeStatusChanged = false
    this.storeVersion++
    this.store.emit()
    if (homeStatusChanged) this.homeStatus.emit()
    const touched = allPreviewsChanged ? [...this.previews.keys()] : [...changedPreviews]
    for (const sessionId of touched) this.previews.get(sessionId)?.emit()
  }
}
