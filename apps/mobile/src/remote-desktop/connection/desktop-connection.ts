import type { DesktopInput } from 'tamber-shared/remote-desktop/input'
import {
  type DesktopDisplayMode,
  isRemoteDesktopCursor,
  MAX_FRAME_CHARS,
  type RemoteDesktopCapabilities,
  type RemoteDesktopLease,
} from 'tamber-shared/remote-desktop/protocol'
import type { RemoteDesktopVideoSettings } from 'tamber-shared/remote-desktop/video-path'
import { type Clock, every, systemClock } from '@/lib/clock'
import { CodedError } from '@/lib/coded-error'
import { createStore, type ReadableStore } from '@/lib/store'
import type { RememberedResolution } from '../preferences/remembered-resolution'
import type { InputMode, ViewerCommand, ViewerNews } from '../viewer/viewer-messages'
import { findRememberedMode, fittedDisplayModes, viewerDisplaySize } from '../viewing/display-fit'
import { controlFailureAction, remoteDesktopErrorCode, screenFailureKey } from '../viewing/failures'
import type { DesktopIceServer } from '../viewing/ice-servers'
import { RemoteDesktopViewerMedia } from '../viewing/viewer-media'
import { type DesktopRequester, type DisplayWish, RemoteDesktopViewerSession } from '../viewing/viewer-session'
import { InputQueue } from './input-queue'

export type DesktopStatus = 'connecting' | 'reconnecting' | 'compatibility' | 'live' | 'disconnected'

export type VideoQuality = RemoteDesktopVideoSettings['quality']

export interface DesktopState {
  status: DesktopStatus
  /** Names the sentence of a failure that waits for the user. */
  failure: string | null
  capabilities: RemoteDesktopCapabilities | null
  lease: RemoteDesktopLease | null
  isConnecting: boolean
  /** Something of the computer can be seen, maybe from before. */
  hasPicture: boolean
  viewOnly: boolean
  /** The display has the shape of this phone. */
  isFitted: boolean
  quality: VideoQuality
}

export interface DesktopPreferences {
  inputMode: InputMode
  lockOnExit: boolean
  idleMinutes: number
}

export interface DesktopConnectionDeps {
  request: DesktopRequester
  openLink: () => Promise<unknown>
  /** The link stands, and the user has the screen before them. */
  mayConnect: () => boolean
  post: (command: ViewerCommand) => void
  reloadViewer: () => void
  preferences: () => DesktopPreferences
  loadIce: () => Promise<DesktopIceServer[]>
  /** Another phone has the screen. */
  askTakeover: (answer: (takesOver: boolean) => void) => void
  onLockFailed: () => void
  resolutions: {
    read: (displayId: string) => Promise<RememberedResolution | null>
    remember: (displayId: string, record: RememberedResolution | null) => void
    /** The window that the display was fitted to: in another one it would not fit. */
    window: () => { width: number; height: number }
  }
  clock?: Clock
}

const TICK_MS = 3_000
const FRAME_MS = 350
const FIRST_DELAY_MS = 1_000
const MAX_DELAY_MS = 15_000

/**
 * Keeps one computer's screen on the phone: connects, says every few seconds that somebody looks, asks for still
 * pictures while there is no video, and begins again after what passes by itself.
 */
export class DesktopConnection {
  readonly state: ReadableStore<DesktopState>
  private readonly store = createStore<DesktopState>({
    ...{ status: 'connecting', failure: null, capabilities: null, lease: null },
    ...{ isConnecting: false, hasPicture: false, viewOnly: false, isFitted: false, quality: 'auto' },
  })
  private readonly deps: DesktopConnectionDeps
  private readonly clock: Clock
  private readonly session: RemoteDesktopViewerSession
  private readonly media: RemoteDesktopViewerMedia
  private readonly input: InputQueue
  private readonly plan = {
    enabled: true,
    at: 0,
    delay: FIRST_DELAY_MS,
    resuming: false,
    displayId: undefined as string | undefined,
  }
  private attempt = 0
  private isViewerReady = false
  private isVideoLive = false
  private viewport: { width: number; height: number } | null = null
  private isAsking = false
  private beatingFor: string | null = null
  private framingFor: string | null = null
  private endTimers: (() => void)[] = []

  constructor(deps: DesktopConnectionDeps) {
    this.deps = deps
    this.clock = deps.clock ?? systemClock
    this.state = this.store
    this.session = new RemoteDesktopViewerSession(deps.request)
    this.media = new RemoteDesktopViewerMedia({
      current: () => {
        const { lease } = this.session
        const { capabilities, quality } = this.store.get()
        return lease && capabilities ? { lease, capabilities, settings: { fps: 30, quality, audio: false } } : null
      },
      send: deps.post,
      request: deps.request,
      loadIce: deps.loadIce,
    })
    this.input = new InputQueue(
      (events) => {
        const lease = this.session.lease?.lease ?? ''
        return deps.request({ op: 'input', lease, events })
      },
      (error) => this.resolveControlFailure(error),
    )
  }

  open(): void {
    this.endTimers = [
      every(TICK_MS, () => this.tick(), this.clock),
      every(FRAME_MS, () => void this.pollFrame(), this.clock),
    ]
  }
  /** The user leaves. Resolves when the computer knows. */
  close(): Promise<void> {
    for (const end of this.endTimers) end()
    this.endTimers = []
    this.plan.enabled = false
    return this.stop({ byUser: true })
  }

  /** Connects at once where that is possible; the timers try again later. */
  begin(): void {
    if (!this.session.lease && this.plan.enabled) void this.connect()
  }
  retry(takeover = false): void {
    Object.assign(this.plan, { enabled: true, at: this.clock.now(), delay: FIRST_DELAY_MS, resuming: false })
    this.update({ failure: null, status: 'reconnecting' })
    if (this.isViewerReady) void this.connect(undefined, takeover)
    else this.deps.reloadViewer()
  }
  switchDisplay(displayId: string): void {
    void this.connect(displayId)
  }

  /** The app went to the background. A computer with an idle lock is not left open behind the user's back. */
  suspend(): void {
    const { capabilities, lease } = this.store.get()
    if (!lease) return
    if (this.deps.preferences().idleMinutes > 0 && capabilities?.idleLock) {
      this.plan.enabled = false
      void this.stop({ keepsPicture: true, forcesLock: true })
      this.update({ failure: 'backgroundDisconnected' })
    } else void this.stop({ keepsPicture: true, keepsLease: true })
  }
  resume(): void {
    if (this.session.lease) this.deps.post({ type: 'resume' })
    else this.begin()
  }

  get inputAllowed(): boolean {
    return this.session.lease?.controlling === true && !this.store.get().viewOnly
  }

  sendKeys(events: DesktopInput[]): void {
    this.deps.post({ type: 'events', events })
  }

  setViewOnly(viewOnly: boolean): void {
    const { lease } = this.session
    if (!lease) return
    this.update({ viewOnly })
    if (viewOnly) this.deps.post({ type: 'control', enabled: false, release: true })
    else if (lease.controlling) this.deps.post({ type: 'control', enabled: true })
    else void this.takeControl()
  }

  setInputMode(mode: InputMode): void {
    this.deps.post({ type: 'mode', mode })
  }

  /** In force at once: the video begins anew with it. */
  setQuality(quality: VideoQuality): void {
    this.update({ quality })
    if (!this.session.lease) return
    this.media.reset()
    this.setVideoLive(false)
    this.deps.post({ type: 'videoSettings', audio: false })
  }

  /** Tells the computer what was just chosen for its end. */
  reportPreferences(): void {
    if (this.session.lease) void this.session.heartbeat(this.wishes()).catch(() => undefined)
  }

  async displayModes(): Promise<DesktopDisplayMode[]> {
    const { lease } = this.session
    const { capabilities, isFitted } = this.store.get()
    if (!lease || !capabilities?.displayModes) return []
    if (isFitted && this.viewport) return fittedDisplayModes(this.viewport, lease.display)
    const modes = (await this.deps.request({ op: 'displayModes', lease: lease.lease })) as DesktopDisplayMode[]
    return Array.isArray(modes) ? modes : []
  }
  async chooseMode({ id, width, height }: DesktopDisplayMode): Promise<void> {
    const size = { width, height }
    const { isFitted } = this.store.get()
    await this.fitDisplay(isFitted ? { size } : { size, modeId: id })
    this.remember(isFitted ? this.fitRecord(size) : { kind: 'mode', modeId: id, ...size })
  }
  /** The shape of the place that the picture has on this phone, or the display's own again. */
  async fitToPhone(isFitted: boolean): Promise<void> {
    const size = this.viewport && viewerDisplaySize(this.viewport.width, this.viewport.height)
    if (isFitted && !size) throw new CodedError('DESKTOP_VIEWPORT_TOO_SMALL')
    await this.fitDisplay(isFitted && size ? { size } : { restore: true })
    this.update({ isFitted })
    this.remember(isFitted && size ? this.fitRecord(size) : null)
  }

  /** As the user left this display the last time. */
  private async restoreResolution(lease: RemoteDesktopLease): Promise<void> {
    const record = await this.deps.resolutions.read(lease.display.id)
    if (!record || this.session.lease !== lease || !lease.controlling) return
    const { width, height } = record
    if (record.kind === 'mode') {
      const mode = findRememberedMode(await this.displayModes(), record)
      if (mode && !mode.current) await this.fitDisplay({ size: { width, height }, modeId: mode.id })
      return
    }
    const window = this.deps.resolutions.window()
    if (record.window?.width !== window.width || record.window.height !== window.height) return
    await this.fitDisplay({ size: { width, height } })
    this.update({ isFitted: true })
  }
  private fitRecord(size: { width: number; height: number }): RememberedResolution {
    const { width, height } = this.viewport ?? size
    const viewport = { width: Math.round(width), height: Math.round(height) }
    return { kind: 'fit', ...size, viewport, window: this.deps.resolutions.window() }
  }
  private remember(record: RememberedResolution | null): void {
    const { lease } = this.session
    if (lease) this.deps.resolutions.remember(lease.display.id, record)
  }

  /** The display takes another size, for as long as the phone looks at it. */
  private async fitDisplay(wish: Pick<DisplayWish, 'size' | 'modeId' | 'restore'>): Promise<void> {
    const { capabilities } = this.store.get()
    const keepVideo = capabilities?.liveDisplaySwitch === true
    const lease = await this.session.fitDisplay({ ...wish, keepVideo, control: capabilities?.autoControl === true })
    const { width, height } = lease.display
    const restore = wish.restore === true
    if (lease.videoKept) this.deps.post({ type: 'displayGeometry', width, height, restore })
    else {
      this.media.reset()
      this.setVideoLive(false)
      this.deps.post({ type: 'videoSettings', audio: false, width, height, restore })
    }
    this.publishLease()
  }

  handleNews(news: ViewerNews): void {
    const isCurrent = 'epoch' in news && news.epoch === this.session.lease?.lease
    if (news.type === 'ready') {
      this.isViewerReady = true
      const { lease } = this.session
      // The page began anew under a viewing that still lives.
      if (lease) this.showLease(lease)
      else this.begin()
    } else if (news.type === 'input') {
      if (isCurrent && this.inputAllowed) this.input.add(news.events)
    } else if (news.type === 'viewport') {
      this.viewport = { width: news.width, height: news.height }
    } else if (news.type === 'picture') {
      if (isCurrent) this.update({ hasPicture: true })
    } else if (news.type === 'networkStats') {
      if (isCurrent) this.showSpeed(news.bytesPerSecond, news.latencyMs)
    } else if (news.type === 'liveVideo') {
      if (isCurrent) this.setVideoLive(news.playing)
    } else void this.media.handle({ ...news }).catch((error) => this.handleFailure(error))
  }

  viewerLost(): void {
    this.isViewerReady = false
    this.setVideoLive(false)
  }

  private async connect(displayId?: string, takeover = false): Promise<void> {
    const { plan, deps } = this
    if (this.store.get().isConnecting || !plan.enabled || !this.isViewerReady || !deps.mayConnect()) return
    const isSame = displayId === undefined || displayId === plan.displayId
    void this.stop({ keepsPicture: isSame })
    if (displayId !== undefined) plan.resuming = false
    const { attempt } = this
    const isCurrent = () => attempt === this.attempt
    const { capabilities: known } = this.store.get()
    this.update({ isConnecting: true, failure: null, status: plan.at > 0 ? 'reconnecting' : 'connecting' })
    try {
      await deps.openLink()
      const { capabilities, lease } = await this.session.connect({
        displayId: displayId ?? plan.displayId,
        resume: displayId === undefined && !takeover && plan.resuming && known?.automaticReconnect === true,
        takeover,
        control: true,
        isCurrent,
        onCapabilities: (offered) => this.update({ capabilities: offered }),
        onStart: () => {
          plan.resuming = true
        },
      })
      plan.displayId = lease.display.id
      this.update({ status: 'compatibility' })
      this.showLease(lease)
      if (!lease.controlling && capabilities.canControl) await this.takeControl()
      this.reportPreferences()
      // A display that takes no other size is still worth seeing.
      await this.restoreResolution(lease).catch(() => undefined)
    } catch (error) {
      if (isCurrent()) this.handleFailure(error)
    }
    if (isCurrent()) this.update({ isConnecting: false })
  }

  private showLease(lease: RemoteDesktopLease): void {
    const { post, preferences } = this.deps
    const { width, height } = lease.display
    const trickleIce = this.store.get().capabilities?.trickleIce === true
    post({ type: 'init', epoch: lease.lease, width, height, trickleIce, fillHeight: false, audio: false })
    post({ type: 'mode', mode: preferences().inputMode })
    this.publishLease()
  }

  private async takeControl(): Promise<void> {
    const { lease } = this.session
    try {
      await this.session.control(true)
      if (this.session.lease === lease) this.publishLease()
    } catch (error) {
      if (this.session.lease === lease) this.resolveControlFailure(error)
    }
  }

  private resolveControlFailure(error: unknown): void {
    const action = controlFailureAction(error)
    if (action === 'rebuild') this.handleFailure(error)
    else if (action === 'release' && this.session.lease) {
      this.session.lease.controlling = false
      this.publishLease()
    }
  }

  private stop({ keepsPicture = false, byUser = false, forcesLock = false, keepsLease = false } = {}): Promise<void> {
    const { lease } = this.session
    const { capabilities } = this.store.get()
    const wantsLock = forcesLock || (byUser && this.deps.preferences().lockOnExit)
    const locks = wantsLock && capabilities?.lockOnExit === true
    this.attempt += 1
    this.input.clear()
    this.media.reset()
    this.isVideoLive = false
    this.deps.post({ type: 'stop', preserveFrame: keepsPicture, ...(lease && { epoch: lease.lease }) })
    this.update({
      ...{ lease: null, isConnecting: false, viewOnly: false, isFitted: false, status: 'disconnected' },
      ...(!keepsPicture && { hasPicture: false }),
    })
    // It was lost on the way: the computer may still stand open, and nobody can tell it to lock.
    const { failure } = this.store.get()
    const isOutOfReach = byUser && locks && !lease && failure === null && this.plan.resuming && this.plan.at > 0
    if (isOutOfReach) this.deps.onLockFailed()
    return this.session.stop(locks, keepsLease).catch(() => {
      if (locks) this.deps.onLockFailed()
    })
  }

  private handleFailure(error: unknown): void {
    const { plan } = this
    const { capabilities } = this.store.get()
    const failure = screenFailureKey(error)
    const waits = capabilities?.idleLock && capabilities.automaticReconnect && this.deps.preferences().idleMinutes > 0
    void this.stop({ keepsPicture: failure === null, keepsLease: failure === null && waits === true })
    this.update({ failure })
    if (remoteDesktopErrorCode(error) === 'DESKTOP_LEASE_EXPIRED') plan.resuming = false
    if (failure === null) {
      plan.at = this.clock.now() + plan.delay
      plan.delay = Math.min(MAX_DELAY_MS, plan.delay * 2)
      this.update({ status: 'reconnecting' })
      return
    }
    plan.enabled = false
    if (failure !== 'connectionBusy' || !capabilities?.connectionTakeover || this.isAsking) return
    this.isAsking = true
    this.deps.askTakeover((takesOver) => {
      this.isAsking = false
      if (takesOver) this.retry(true)
    })
  }

  private tick(): void {
    const { plan, deps } = this
    if (this.session.lease) void this.beat(this.session.lease)
    else if (plan.enabled && this.clock.now() >= plan.at && deps.mayConnect()) {
      if (this.isViewerReady) void this.connect()
      else if (plan.at > 0) {
        plan.at = this.clock.now() + plan.delay
        plan.delay = Math.min(MAX_DELAY_MS, plan.delay * 2)
        deps.reloadViewer()
      }
    }
  }

  private async beat(lease: RemoteDesktopLease): Promise<void> {
    if (this.beatingFor === lease.lease) return
    this.beatingFor = lease.lease
    const wasControlling = lease.controlling
    try {
      await this.session.heartbeat(this.wishes())
      if (this.session.lease === lease && lease.controlling !== wasControlling) this.publishLease()
    } catch (error) {
      if (this.session.lease === lease && remoteDesktopErrorCode(error) !== 'INVOKE_TIMEOUT') this.handleFailure(error)
    }
    if (this.beatingFor === lease.lease) this.beatingFor = null
  }

  private async pollFrame(): Promise<void> {
    const { lease } = this.session
    if (!lease || this.isVideoLive || !this.isViewerReady || this.framingFor === lease.lease) return
    this.framingFor = lease.lease
    const cursorOverlay = this.store.get().capabilities?.cursorOverlay === true
    try {
      const reply = await this.deps.request({ op: 'frame', lease: lease.lease, cursorOverlay })
      const { jpeg, cursor } = (reply ?? {}) as { jpeg?: unknown; cursor?: unknown }
      const isPicture = typeof jpeg === 'string' && jpeg.length <= MAX_FRAME_CHARS
      if (this.session.lease === lease && !this.isVideoLive && isPicture) {
        this.plan.delay = FIRST_DELAY_MS
        const known = cursor === null || isRemoteDesktopCursor(cursor)
        this.deps.post({ type: 'frame', jpeg, ...(known && { cursor }) })
      }
    } catch (error) {
      if (this.session.lease === lease) this.handleFailure(error)
    }
    if (this.framingFor === lease.lease) this.framingFor = null
  }

  private showSpeed(bytesPerSecond: number, latencyMs: number | null): void {
    const parts = [latencyMs !== null && `${Math.round(latencyMs)} ms`, `${Math.round(bytesPerSecond / 1000)} kB/s`]
    this.deps.post({ type: 'networkStatus', text: parts.filter(Boolean).join(' · ') })
  }
  private wishes(): { idleMinutes: number; lockOnExit: boolean } {
    const { idleMinutes, lockOnExit } = this.deps.preferences()
    return { idleMinutes, lockOnExit }
  }
  private setVideoLive(isLive: boolean): void {
    this.isVideoLive = isLive
    if (!isLive) this.deps.post({ type: 'networkStatus', text: '' })
    if (this.session.lease) this.update({ status: isLive ? 'live' : 'compatibility' })
  }
  private publishLease(): void {
    const { lease } = this.session
    this.update({ lease: lease && { ...lease } })
    this.deps.post({ type: 'control', enabled: this.inputAllowed })
  }
  private update(change: Partial<DesktopState>): void {
    this.store.set((state) => ({ ...state, ...change }))
  }
}
