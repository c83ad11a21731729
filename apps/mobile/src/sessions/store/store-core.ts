import { KeyedListeners } from '@/lib/keyed-listeners'
import { Listeners } from '@/lib/listeners'

/**
 * Versions, batches and listeners of the session store. Each part of it says here what it changed; whoever draws hears of
 * it once, when the outermost change has ended.
 */
export class StoreCore {
  private readonly store = new Listeners()
  private readonly homeStatus = new Listeners()
  private readonly previews = new KeyedListeners()
  private changedPreviews = new Set<string>()
  private allPreviewsChanged = false
  private homeStatusChanged = false
  private batchDepth = 0
  private emitPending = false
  private storeVersion = 0
  private messageVersion = 0
  private homeStatusVersion = 0

  getStoreVersion = (): number => this.storeVersion
  getMessageVersion = (): number => this.messageVersion
  getHomeStatusVersion = (): number => this.homeStatusVersion

  subscribe = (listener: () => void): (() => void) => this.store.add(listener)
  subscribeHomeStatus = (listener: () => void): (() => void) => this.homeStatus.add(listener)

  /** Told when what the lists show of this session's messages may have changed. */
  subscribeSessionMessagePreview = (sessionId: string, listener: () => void): (() => void) =>
    this.previews.add(sessionId, listener)

  /** Runs the changes with one notice at their end. */
  batch = <Result>(change: () => Result): Result => {
    this.batchDepth++
    try {
      return change()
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
  bumpMessageVersion(sessionId?: string): void {
    this.messageVersion++
    if (sessionId === undefined) this.allPreviewsChanged = true
    else this.changedPreviews.add(sessionId)
  }

  bumpHomeStatusVersion(): void {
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
    const touched = [...(allPreviewsChanged ? this.previews.keys() : changedPreviews)]
    // Whoever follows several sessions hears of them once.
    const once = new Listeners()
    for (const call of new Set(touched.flatMap((sessionId) => this.previews.calls(sessionId)))) once.add(call)
    once.emit()
  }
}
