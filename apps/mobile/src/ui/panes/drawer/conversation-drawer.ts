import { createStore } from '@/lib/store'

export interface DrawerState {
  /** Shown open; while it is mounted and not open, it closes. */
  open: boolean
  mounted: boolean
  /** A pull has opened it and still holds it. */
  pulling: boolean
}

const CLOSED: DrawerState = { open: false, mounted: false, pulling: false }

/** Whether a conversation's task drawer is open, and what was chosen in it: that happens once the drawer has closed. */
export class ConversationDrawer {
  readonly state = createStore(CLOSED)
  /** What the screen allows at present. */
  allowed = { enabled: false, persistent: false }
  private closing = false
  private requested = false
  private wasOpen = false
  private pending: (() => void) | null = null

  /** True when this opened it. */
  open = (byPull = false): boolean => {
    const { enabled, persistent } = this.allowed
    if (!enabled || persistent || this.closing || this.requested) return false
    this.requested = true
    this.state.set({ open: true, mounted: true, pulling: byPull })
    return true
  }

  /** The open drawer has been on screen, so that it must leave in sight. */
  noteShown = (): void => {
    if (this.requested) this.wasOpen = true
  }

  cancelPull = (): void => {
    if (!this.requested || this.closing) return
    if (this.wasOpen) this.close()
    else this.reset()
  }

  /** True when the drawer stays open. */
  settlePull = (opened: boolean): boolean => {
    this.state.set((current) => (current.pulling ? { ...current, pulling: false } : current))
    return opened && this.requested && !this.closing
  }

  close = (): void => {
    if (!this.state.get().mounted || this.closing) return
    this.closing = true
    this.state.set((current) => ({ ...current, open: false }))
  }

  queueNavigation = (navigate: () => void): void => {
    if (this.closing || this.pending) return
    if (!this.state.get().mounted) {
      if (this.allowed.persistent) navigate()
      return
    }
    this.pending = navigate
    this.close()
  }

  handleClosed = (): void => {
    const { pending } = this
    this.reset()
    pending?.()
  }

  private reset(): void {
    this.pending = null
    this.closing = false
    this.requested = false
    this.wasOpen = false
    this.state.set(CLOSED)
  }
}
