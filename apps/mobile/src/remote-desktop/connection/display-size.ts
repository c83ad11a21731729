import type { DesktopDisplayMode, RemoteDesktopLease } from 'tamber-shared/remote-desktop/protocol'
import { CodedError } from '@/lib/coded-error'
import type { RememberedResolution } from '../preferences/remembered-resolution'
import { findRememberedMode, fittedDisplayModes, viewerDisplaySize } from '../viewing/display-fit'
import type { DisplayWish } from '../viewing/viewer-session'
import type { ConnectionParts } from './desktop-state'
import type { PictureSource } from './picture-source'

interface Size {
  width: number
  height: number
}

const SAME_SHAPE = 0.003

/** The size of the computer's display while the phone looks at it; it has its own again afterwards. */
export class DisplaySize {
  /** The place that the picture has on the phone. */
  private viewport: Size | null = null
  /** To be fitted to this window as soon as its place for the picture is known. */
  private pending: { lease: string; longEdge: number } | null = null
  private readonly parts: ConnectionParts
  private readonly picture: PictureSource
  /** The mode in which each viewing found its display. */
  private found = { lease: '', modeId: '' }

  constructor(parts: ConnectionParts, picture: PictureSource) {
    this.parts = parts
    this.picture = picture
  }

  measured(viewport: Size): void {
    this.viewport = viewport
    if (this.parts.state.get().hasPicture) this.fitAnew().catch(() => undefined)
  }

  async modes(): Promise<DesktopDisplayMode[]> {
    const { session, state } = this.parts
    const { lease } = session
    const { capabilities, isFitted } = state.get()
    if (!lease || !capabilities?.displayModes) return []
    if (isFitted && this.viewport) return fittedDisplayModes(this.viewport, lease.display)
    const modes = await this.ownModes(lease)
    // In another shape the picture would be stretched there.
    const shape = ({ width, height }: Size) => width / height
    const current = modes.find((mode) => mode.current) ?? lease.display
    return modes.filter((mode) => Math.abs(shape(mode) - shape(current)) < SAME_SHAPE)
  }
  async choose({ id, width, height }: DesktopDisplayMode): Promise<void> {
    const size = { width, height }
    const { isFitted, capabilities } = this.parts.state.get()
    if (isFitted || !capabilities?.resolutionRestore) {
      await this.change({ size })
      this.remember(this.fitRecord(size))
      return
    }
    await this.change({ size, modeId: id })
    this.remember(id === this.found.modeId ? null : { kind: 'mode', modeId: id, ...size })
  }
  /** The shape of the place that the picture has on this phone, or the display's own again. */
  async fitToPhone(isFitted: boolean): Promise<void> {
    const size = this.viewport && viewerDisplaySize(this.viewport.width, this.viewport.height)
    if (isFitted && !size) throw new CodedError('DESKTOP_VIEWPORT_TOO_SMALL')
    await this.change(isFitted && size ? { size } : { restore: true })
    this.setFitted(isFitted)
    this.remember(isFitted && size ? this.fitRecord(size) : null)
  }

  /** As the user left this display the last time. */
  async restore(lease: RemoteDesktopLease): Promise<void> {
    const { session, deps } = this.parts
    const record = await deps.resolutions.read(lease.display.id)
    if (!record || session.lease !== lease || !lease.controlling) return
    const { width, height } = record
    if (record.kind === 'mode') {
      const mode = findRememberedMode(await this.ownModes(lease), record)
      if (mode && !mode.current) await this.change({ size: { width, height }, modeId: mode.id })
      return
    }
    const window = deps.resolutions.window()
    if (record.window?.width === window.width && record.window.height === window.height) {
      await this.change({ size: { width, height } })
      this.setFitted(true)
      return
    }
    this.pending = { lease: lease.lease, longEdge: Math.max(width, height) }
    // Before the first picture, the tools have not taken their room yet.
    if (this.parts.state.get().hasPicture) await this.fitAnew()
  }

  /** It was fitted to a window of another shape: the phone has been turned since. */
  private async fitAnew(): Promise<void> {
    const { pending, viewport } = this
    this.pending = null
    if (!pending || !viewport || pending.lease !== this.parts.session.lease?.lease) return
    const size = viewerDisplaySize(viewport.width, viewport.height, pending.longEdge)
    if (!size) return
    await this.change({ size })
    this.setFitted(true)
    this.remember(this.fitRecord(size))
  }

  private async ownModes({ lease }: RemoteDesktopLease): Promise<DesktopDisplayMode[]> {
    const answer = await this.parts.deps.request({ op: 'displayModes', lease })
    const modes: DesktopDisplayMode[] = Array.isArray(answer) ? answer : []
    const current = modes.find((mode) => mode.current)
    if (current && this.found.lease !== lease) this.found = { lease, modeId: current.id }
    return modes
  }
  private setFitted(isFitted: boolean): void {
    this.parts.state.set((state) => ({ ...state, isFitted }))
  }
  private fitRecord(size: Size): RememberedResolution {
    const { width, height } = this.viewport ?? size
    const viewport = { width: Math.round(width), height: Math.round(height) }
    return { kind: 'fit', ...size, viewport, window: this.parts.deps.resolutions.window() }
  }
  private remember(record: RememberedResolution | null): void {
    const { session, deps } = this.parts
    if (session.lease) deps.resolutions.remember(session.lease.display.id, record)
  }
  private async change(wish: Pick<DisplayWish, 'size' | 'modeId' | 'restore'>): Promise<void> {
    const { session, state, deps, publishLease } = this.parts
    const { capabilities } = state.get()
    const keepVideo = capabilities?.liveDisplaySwitch === true
    const lease = await session.fitDisplay({ ...wish, keepVideo, control: capabilities?.autoControl === true })
    const { width, height } = lease.display
    const restore = wish.restore === true
    if (lease.videoKept) deps.post({ type: 'displayGeometry', width, height, restore })
    else this.picture.restart({ width, height, restore })
    publishLease()
  }
}
