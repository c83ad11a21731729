import { Listeners } from '@/lib/listeners'

/** Which messages of which conversation are ticked for a picture. One conversation at a time. */
class ShareSelectionStore {
  private scope: string | null = null
  private readonly ids = new Set<string>()
  private readonly listeners = new Listeners()
  /** Grows with every change. */
  revision = 0

  subscribe = (listener: () => void): (() => void) => this.listeners.add(listener)

  private changed(): void {
    this.revision += 1
    this.listeners.emit()
  }

  getActiveSessionId = (): string | null => this.scope
  isActive = (scope: string): boolean => scope !== '' && scope === this.scope
  isSelected = (id: string): boolean => this.ids.has(id)
  count = (): number => this.ids.size
  getSelectedIds = (): string[] => [...this.ids]
  getSelectedIdsInOrder = (order: readonly string[]): string[] => order.filter(this.isSelected)

  enter(scope: string, id?: string): void {
    if (!scope) return
    if (scope !== this.scope) this.ids.clear()
    this.scope = scope
    if (id) this.ids.add(id)
    this.changed()
  }

  exit = (): void => {
    if (this.scope === null && this.ids.size === 0) return
    this.scope = null
    this.ids.clear()
    this.changed()
  }

  exitIfNotSession(scope: string): void {
    if (this.scope !== null && this.scope !== scope) this.exit()
  }

  /** Ends the selection. The function brings it back, unless another one has begun meanwhile; it tells whether it did. */
  exitForShare(): () => boolean {
    const { scope } = this
    const ids = this.getSelectedIds()
    this.exit()
    const { revision } = this
    return () => {
      if (scope === null || this.revision !== revision) return false
      this.scope = scope
      for (const id of ids) this.ids.add(id)
      this.changed()
      return true
    }
  }

  toggle(id: string): void {
    if (!id) return
    if (!this.ids.delete(id)) this.ids.add(id)
    this.changed()
  }

  setSelection(ids: readonly string[]): void {
    this.ids.clear()
    for (const id of ids) if (id) this.ids.add(id)
    this.changed()
  }
}

export const shareSelectionStore = new ShareSelectionStore()

/** These and nothing else. The count is compared first: a tick must not cost more in a long conversation. */
export const areAllSelected = (ids: readonly string[]): boolean =>
  ids.length > 0 && shareSelectionStore.count() === ids.length && ids.every(shareSelectionStore.isSelected)

export const SHARE_SELECTION_TAP_MAX_DISTANCE = 8
export const SHARE_SELECTION_TAP_MAX_DURATION_MS = 450

export interface TouchPlace {
  pageX: number
  pageY: number
}

export const shareSelectionTapMoved = (start: TouchPlace, end: TouchPlace): boolean =>
  Math.hypot(end.pageX - start.pageX, end.pageY - start.pageY) > SHARE_SELECTION_TAP_MAX_DISTANCE

/** Whoever scrolls or holds a message doesn't mean to tick it. */
export const shouldCommitShareSelectionTap = ({ durationMs, moved }: { durationMs: number; moved: boolean }): boolean =>
  !moved && durationMs >= 0 && durationMs <= SHARE_SELECTION_TAP_MAX_DURATION_MS
