import type { ConnectionParts } from './desktop-state'

interface BackgroundOptions {
  onFailure: (error: unknown) => void
  takeControl: () => Promise<void>
}

/**
 * The picture in a small window over others, while the user is elsewhere: the phone looks on and works nothing. It begins
 * by a touch on the picture's own page, which tells of it; so it can go on only where the device has such windows.
 */
export class BackgroundViewing {
  private readonly parts: ConnectionParts
  private readonly options: BackgroundOptions
  private isPresenting = false

  constructor(parts: ConnectionParts, options: BackgroundOptions) {
    this.parts = parts
    this.options = options
  }

  /** Leaving the app ends nothing now. */
  get goesOn(): boolean {
    return this.isPresenting
  }

  handle({ ready, active }: { ready: boolean; active: boolean }): void {
    this.parts.state.set((state) => ({ ...state, floating: { ready, active } }))
    if (active) void this.startPresentation()
    else void this.restoreInlinePresentation()
  }
  reset(): void {
    this.isPresenting = false
    this.parts.state.set((state) => ({ ...state, floating: { ready: false, active: false } }))
  }

  private async startPresentation(): Promise<void> {
    const { session, deps, state, publishLease } = this.parts
    const { lease } = session
    if (!lease || this.isPresenting) return
    this.isPresenting = true
    try {
      if (!state.get().capabilities?.backgroundViewing) throw new Error('This computer wants its viewer in front')
      await deps.request({ op: 'presentation', lease: lease.lease, enabled: true })
      if (session.lease !== lease || !this.isPresenting) return
      lease.controlling = false
      publishLease()
    } catch {
      if (session.lease !== lease) return
      this.isPresenting = false
      state.set((now) => ({ ...now, notice: 'pipUnavailable' }))
      deps.post({ type: 'presentation', enabled: false })
    }
  }

  private async restoreInlinePresentation(): Promise<void> {
    const { session, deps, state } = this.parts
    const { lease } = session
    if (!this.isPresenting) return
    this.isPresenting = false
    if (!lease) return
    try {
      await deps.request({ op: 'presentation', lease: lease.lease, enabled: false })
      if (session.lease === lease && state.get().capabilities?.canControl) await this.options.takeControl()
    } catch (error) {
      if (session.lease === lease) this.options.onFailure(error)
    }
  }
}
