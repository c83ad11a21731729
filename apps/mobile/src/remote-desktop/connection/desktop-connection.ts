/*
 * Runs the life of one remote viewing: it opens a lease on the computer, keeps it by heartbeats,
 * and decides after a failure whether to try again or wait for the user. News from the viewer page
 * enters through handleNews, and commands to the page leave through deps.post. Pictures, display
 * size, background viewing and input belong to helpers that share one session and one store with
 * this class. Control ends in stop, which clears a viewing before a new one begins, and in
 * handleFailure, which plans the next attempt. The page must have reported ready before a
 * connection can start.
 */
import type { DesktopInput } from 'tamber-shared/remote-desktop/input'
import type { RemoteDesktopLease } from 'tamber-shared/remote-desktop/protocol'
import { type Clock, every, systemClock } from '@/lib/clock'
import { CodedError } from '@/lib/coded-error'
import { createStore, type ReadableStore } from '@/lib/store'
import { type ConnectionStage, connectionDiagnostics } from '../diagnostics/connection-diagnostics'
import { logRtcDiagnostic } from '../diagnostics/rtc-diagnostics'
import type { InputMode, ViewerNews } from '../viewer/viewer-messages'
import { controlFailureAction, remoteDesktopErrorCode, screenFailureKey } from '../viewing/failures'
import { REMOTE_DESKTOP_CONNECTION_TIMEOUT_MS, RemoteDesktopViewerSession } from '../viewing/viewer-session'
import { BackgroundViewing } from './background-viewing'
import {
  type ConnectionParts,
  type DesktopConnectionDeps,
  type DesktopState,
  initialDesktopState,
} from './desktop-state'
import { DisplaySize } from './display-size'
import { InputQueue } from './input-queue'
import { PictureSource } from './picture-source'

/**
 * One timer serves both the heartbeat and the retries, so a retry planned for 1,000 ms from now
 * waits for the first tick after that moment.
 */
const TICK_MS = 3_000
const FRAME_MS = 350
const MEASURE_MS = 1_000
const FIRST_DELAY_MS = 1_000
const MAX_DELAY_MS = 15_000

/**
 * Keeps one computer's screen on the phone: connects, says every few seconds that somebody looks, and begins again after
 * what passes by itself.
 */
export class DesktopConnection {
  readonly state: ReadableStore<DesktopState>
  readonly picture: PictureSource
  readonly displaySize: DisplaySize
  private readonly store = createStore<DesktopState>(initialDesktopState)
  private readonly deps: DesktopConnectionDeps
  private readonly clock: Clock
  private readonly session: RemoteDesktopViewerSession
  private readonly background: BackgroundViewing
  private readonly input: InputQueue
  /**
   * Outlives single attempts. While `enabled` is false neither timers nor begin connect, until
   * retry sets it again. `at` is the earliest time for the next try, and 0 means that nothing has
   * failed or been retried yet. `resuming` says that a start went through whose lease may be asked
   * for again.
   */
  private readonly plan = {
    enabled: true,
    at: 0,
    delay: FIRST_DELAY_MS,
    resuming: false,
    displayId: undefined as string | undefined,
  }
  /**
   * Raised by each stop. Work that awaited something compares its own number with this one and
   * keeps quiet when it is outdated.
   */
  private attempt = 0
  private isViewerReady = false
  private isAsking = false
  /**
   * The lease whose heartbeat is still unanswered, so that a slow answer does not let ticks pile
   * up requests.
   */
  private beatingFor: string | null = null
  private endTimers: (() => void)[] = []
  private note: (stage: ConnectionStage) => void = () => undefined

  constructor(deps: DesktopConnectionDeps) {
    this.deps = deps
    this.clock = deps.clock ?? systemClock
    this.state = this.store
    this.session = new RemoteDesktopViewerSession(deps.request)
    const { clock, session, store: state } = this
    const parts: ConnectionParts = { deps, clock, session, state, publishLease: () => this.publishLease() }
    const onFailure = (error: unknown) => this.handleFailure(error)
    // The delay goes back to one second only when a picture arrives. A lease that is granted but
    // shows nothing keeps the longer waits growing.
    const onPicture = () => {
      this.plan.delay = FIRST_DELAY_MS
    }
    this.picture = new PictureSource(parts, { onFailure, onPicture })
    this.displaySize = new DisplaySize(parts, this.picture)
    this.background = new BackgroundViewing(parts, { onFailure, takeControl: () => this.takeControl() })
    this.input = new InputQueue(
      (events) => {
        // Read when the events are sent, not when they are queued.
        const lease = this.session.lease?.lease ?? ''
        return deps.request({ op: 'input', lease, events })
      },
      (error) => this.resolveControlFailure(error),
    )
  }

  /**
   * Starts the timers but connects nothing itself: the page's ready news does that, or a later
   * tick.
   */
  open(): void {
    this.endTimers = [
      every(TICK_MS, () => this.tick(), this.clock),
      every(FRAME_MS, () => this.isViewerReady && void this.picture.pollFrame(), this.clock),
      every(MEASURE_MS, () => this.picture.measure(), this.clock),
    ]
  }
  /** The user leaves. Resolves when the computer knows. */
  close(): Promise<void> {
    for (const end of this.endTimers) end()
    this.endTimers = []
    // Must be off before the stop, or a begin called later would open the screen again.
    this.plan.enabled = false
    return this.stop({ byUser: true })
  }

  /** Connects at once where that is possible; the timers try again later. */
  begin(): void {
    if (!this.session.lease && this.plan.enabled) void this.connect()
  }
  retry(takeover = false): void {
    // Setting `at` to now, not 0, lets the attempt count as a reconnect and the tick act on it at
    // once. If the page is not ready it is reloaded, and its ready news begins the connection.
    Object.assign(this.plan, { enabled: true, at: this.clock.now(), delay: FIRST_DELAY_MS, resuming: false })
    this.update({ failure: null, status: 'reconnecting' })
    if (this.isViewerReady) void this.connect(undefined, takeover)
    else this.deps.reloadViewer()
  }
  switchDisplay(displayId: string): void {
    void this.connect(displayId)
  }

  /** Something else lies over the screen: the user has left the computer until they come back. */
  leave(): void {
    if (!this.isBegun || this.background.goesOn) return
    // Has to come before `resuming` is cleared, since stop reads that flag to tell whether a lost
    // computer may be standing open. The plan stays enabled, so coming back connects afresh.
    void this.stop({ keepsPicture: true, byUser: true })
    this.plan.resuming = false
  }
  /** The app went to the background. A computer with an idle lock is not left open behind the user's back. */
  suspend(): void {
    const { capabilities } = this.store.get()
    if (!this.isBegun || this.background.goesOn) return
    // With an idle lock the viewing is locked and ended for good: the plan is switched off, so
    // resume does nothing until the user retries. Otherwise the lease is kept, and the plan may
    // resume it.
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

  /** A screen that is just being opened would stand open behind the user's back as well. */
  private get isBegun(): boolean {
    return this.session.lease !== null || this.store.get().isConnecting
  }
  /**
   * Looking on is a choice of this phone alone: the lease may still be controlling while this is
   * false.
   */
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
    // Control is not given back to the computer, only the page's input is switched off. Turning
    // the choice off again can therefore mostly do without a request; takeControl runs only if the
    // lease has lost control meanwhile.
    if (viewOnly) this.deps.post({ type: 'control', enabled: false, release: true })
    else if (lease.controlling) this.deps.post({ type: 'control', enabled: true })
    else void this.takeControl()
  }
  setInputMode(mode: InputMode): void {
    this.deps.post({ type: 'mode', mode })
  }

  /** Tells the computer what was just chosen for its end. */
  reportPreferences(): void {
    // A failure is dropped on purpose, as the next heartbeat carries the same wishes.
    if (this.session.lease) void this.session.heartbeat(this.wishes()).catch(() => undefined)
  }

  /**
   * Ready and viewport are taken without a lease. All other news must name the lease in force, so
   * everything below that check can rely on there being one.
   */
  handleNews(news: ViewerNews): void {
    if (news.type === 'ready') {
      this.isViewerReady = true
      this.update({ viewerLoads: this.store.get().viewerLoads + 1 })
      const { lease } = this.session
      // The page began anew under a viewing that still lives. What a finger held there is let go by nobody else.
      if (lease) {
        this.showLease(lease)
        if (lease.controlling) this.input.add([{ kind: 'release' }])
      } else this.begin()
      return
    }
    if (news.type === 'viewport') {
      this.displaySize.measured({ width: news.width, height: news.height })
      return
    }
    // What it says of an earlier viewing is no news.
    if (news.epoch !== this.session.lease?.lease) return
    if (news.type === 'input') {
      // Who turns to looking on lets go first.
      const letsGo = news.events.every(({ kind }) => kind === 'release')
      // In view-only mode a lone release passes, but a release together with a text does not,
      // because then not every event lets go.
      if (this.inputAllowed || (letsGo && this.session.lease.controlling)) this.input.add(news.events)
    } else if (news.type === 'picture') this.update({ hasPicture: true })
    else if (news.type === 'networkStats') this.picture.noteVideo(news)
    else if (news.type === 'liveVideo') this.picture.setVideoLive(news.playing)
    else if (news.type === 'pip') this.background.handle(news)
    else if (news.type === 'rtcDiagnostics') logRtcDiagnostic(news.report)
    else this.picture.handleMedia(news)
  }

  /**
   * Until the page is ready again, no frame is polled and no connection starts. Video counts as
   * ended, since the page that played it is gone.
   */
  viewerLost(): void {
    this.isViewerReady = false
    this.picture.setVideoLive(false)
    // Without a viewing, the next attempt sees to it.
    if (this.session.lease) this.clock.setTimeout(() => this.deps.reloadViewer(), FIRST_DELAY_MS)
  }

  /**
   * Stops what was there, opens the link, starts a lease, shows it and takes control. A second
   * call during this returns at once because of isConnecting. Failures end in handleFailure,
   * unless a stop has made the attempt outdated.
   */
  private async connect(displayId?: string, takeover = false): Promise<void> {
    const { plan, deps } = this
    if (this.store.get().isConnecting || !plan.enabled || !this.isViewerReady || !deps.mayConnect()) return
    const isSame = displayId === undefined || displayId === plan.displayId
    // Stop raises the attempt number, so it must run before the number is read below; the other
    // way round this attempt would be outdated from its first step. The old picture stays unless
    // another display is asked for.
    void this.stop({ keepsPicture: isSame })
    if (displayId !== undefined) plan.resuming = false
    const { attempt } = this
    const isCurrent = () => attempt === this.attempt
    const note = connectionDiagnostics(attempt, () => this.clock.now())
    this.note = note
    note('connect')
    const { capabilities: known } = this.store.get()
    this.update({ isConnecting: true, failure: null, status: plan.at > 0 ? 'reconnecting' : 'connecting' })
    // On time-out handleFailure stops the attempt, so whatever the slow request still brings finds
    // isCurrent false.
    const deadline = this.clock.setTimeout(() => {
      if (isCurrent()) this.handleFailure(new CodedError('DESKTOP_CONNECTION_TIMEOUT'))
    }, REMOTE_DESKTOP_CONNECTION_TIMEOUT_MS)
    try {
      await deps.openLink()
      note('link-ready')
      // Resuming is asked for only for the same display, without takeover, after an earlier start,
      // and if the computer offered it in capabilities known from before this attempt.
      const { capabilities, lease } = await this.session.connect({
        displayId: displayId ?? plan.displayId,
        resume: displayId === undefined && !takeover && plan.resuming && known?.automaticReconnect === true,
        takeover,
        control: true,
        ...deps.subject,
        isCurrent,
        // Stored before the start is answered, so that a stop in between already knows whether the
        // computer can lock.
        onCapabilities: (offered) => {
          note('capabilities')
          this.update({ capabilities: offered })
        },
        onStart: () => {
          plan.resuming = true
        },
      })
      note('capture-started')
      // Remembered from what was really granted, so that a reconnect returns to this display even
      // if none was named at first.
      plan.displayId = lease.display.id
      this.update({ status: 'compatibility', notice: null })
      this.showLease(lease)
      if (!lease.controlling && capabilities.canControl) await this.takeControl()
      note('control-ready')
      this.reportPreferences()
      // A display that takes no other size is still worth seeing.
      await this.displaySize.restore(lease).catch(() => undefined)
    } catch (error) {
      if (isCurrent()) this.handleFailure(error)
    }
    this.clock.clearTimeout(deadline)
    // An outdated attempt must not clear the flag, which may by now belong to a newer one.
    if (isCurrent()) this.update({ isConnecting: false })
  }

  /**
   * Also used when the page reloads under a living lease: the page has forgotten picture, mode and
   * control, and gets all three again.
   */
  private showLease(lease: RemoteDesktopLease): void {
    const { post, preferences, subject } = this.deps
    this.picture.begin(lease)
    post({ type: 'mode', mode: subject?.screen ? 'device' : preferences().inputMode })
    this.publishLease()
  }

  private async takeControl(): Promise<void> {
    const { lease } = this.session
    try {
      await this.session.control(true)
      // The same lease object must still be in force after the wait; an answer for an ended
      // viewing changes nothing.
      if (this.session.lease === lease) this.publishLease()
    } catch (error) {
      if (this.session.lease === lease) this.resolveControlFailure(error)
    }
  }

  /**
   * A 'rebuild' ends the viewing and plans a new one, a 'release' only takes control away while
   * the picture goes on, and any other action is passed over.
   */
  private resolveControlFailure(error: unknown): void {
    const action = controlFailureAction(error)
    if (action === 'rebuild') this.handleFailure(error)
    else if (action === 'release' && this.session.lease) {
      this.session.lease.controlling = false
      this.publishLease()
    }
  }

  /**
   * Clears everything on the phone at once and only then tells the computer, so callers may go on
   * without awaiting it. The promise does not reject when the computer cannot be told; if a lock
   * was wanted, onLockFailed hears of it.
   */
  private stop({ keepsPicture = false, byUser = false, forcesLock = false, keepsLease = false } = {}): Promise<void> {
    const { lease } = this.session
    const { capabilities } = this.store.get()
    const wantsLock = forcesLock || (byUser && this.deps.preferences().lockOnExit)
    const locks = wantsLock && capabilities?.lockOnExit === true
    this.note('stopped')
    this.attempt += 1
    this.input.clear()
    this.picture.reset()
    this.background.reset()
    this.deps.post({ type: 'stop', preserveFrame: keepsPicture, ...(lease && { epoch: lease.lease }) })
    this.update({
      ...{ lease: null, isConnecting: false, viewOnly: false, isFitted: false, status: 'disconnected' },
      ...(!keepsPicture && { hasPicture: false }),
    })
    // It was lost on the way: the computer may still stand open, and nobody can tell it to lock.
    const { failure } = this.store.get()
    // Say the link broke at 350 ms: `at` became 1,350, `resuming` is true, no failure is shown and
    // the lease is gone. If the user closes now, the lock cannot be delivered. On a first opening
    // `at` is 0, and nothing is reported.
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
    // The lease is left standing only where the computer locks itself after idle minutes and can
    // be reconnected to; elsewhere it is given back.
    const waits = capabilities?.idleLock && capabilities.automaticReconnect && this.deps.preferences().idleMinutes > 0
    // Comes before the updates below, because stop sets the status to 'disconnected' and would
    // wipe out 'reconnecting'.
    void this.stop({ keepsPicture: failure === null, keepsLease: failure === null && waits === true })
    this.update({ failure })
    if (remoteDesktopErrorCode(error) === 'DESKTOP_LEASE_EXPIRED') plan.resuming = false
    if (failure === null) {
      plan.at = this.clock.now() + plan.delay
      // Waits after failures in a row are 1, 2, 4, 8 and then 15 seconds, since 16 is over the
      // limit.
      plan.delay = Math.min(MAX_DELAY_MS, plan.delay * 2)
      this.update({ status: 'reconnecting' })
      return
    }
    // A named failure waits for the user. For a busy computer that offers takeover the user is
    // asked, one question at a time; a no leaves the failure standing.
    plan.enabled = false
    if (failure !== 'connectionBusy' || !capabilities?.connectionTakeover || this.isAsking) return
    this.isAsking = true
    this.deps.askTakeover((takesOver) => {
      this.isAsking = false
      if (takesOver) this.retry(true)
    })
  }

  /**
   * Beats while there is a lease, otherwise connects once the planned time has come. If the page
   * is not ready it is reloaded with the same growing delay, but not while `at` is 0, when it may
   * still be loading for the first time.
   */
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
    // Kept from before the request, so that the lease is published only when the heartbeat has
    // changed who controls.
    const wasControlling = lease.controlling
    try {
      await this.session.heartbeat(this.wishes())
      if (this.session.lease === lease && lease.controlling !== wasControlling) this.publishLease()
    } catch (error) {
      // A heartbeat that merely timed out is forgiven, and the next tick sends another; other
      // errors end the viewing.
      if (this.session.lease === lease && remoteDesktopErrorCode(error) !== 'INVOKE_TIMEOUT') this.handleFailure(error)
    }
    // Clears only its own mark, as a newer lease may have set another during the wait.
    if (this.beatingFor === lease.lease) this.beatingFor = null
  }

  /** A single window or device has neither a lock nor a time-out to choose. */
  private wishes(): { idleMinutes: number; lockOnExit: boolean } {
    const { idleMinutes, lockOnExit } = this.deps.preferences()
    const { capabilities } = this.store.get()
    return {
      idleMinutes: capabilities?.idleLock ? idleMinutes : 0,
      lockOnExit: capabilities?.lockOnExit === true && lockOnExit,
    }
  }
  private publishLease(): void {
    const { lease } = this.session
    // The lease is changed in place elsewhere, so the store gets a copy: readers see a new object
    // each time, and later changes do not show before they are published.
    this.update({ lease: lease && { ...lease } })
    this.deps.post({ type: 'control', enabled: this.inputAllowed })
  }
  private update(change: Partial<DesktopState>): void {
    this.store.set((state) => ({ ...state, ...change }))
  }
}
