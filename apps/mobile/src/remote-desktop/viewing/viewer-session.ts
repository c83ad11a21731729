/*
 * Holds one viewing of a remote screen and turns its steps into requests through the
 * `DesktopRequester` it is given. `connect` asks for the capabilities, narrows them to what is
 * viewed, picks a display and starts a lease, on which `control`, `heartbeat` and `fitDisplay`
 * then work until `stop` drops it. Answers may arrive after the viewing has moved on, so counters
 * and the identity of the lease object decide whether one still counts. `connect` and `stop` share
 * a queue; the other calls go out directly and need an active lease.
 */
import type {
  DesktopCapabilityFlag,
  DesktopDisplay,
  RemoteDesktopCapabilities,
  RemoteDesktopLease,
} from 'tamber-shared/remote-desktop/protocol'
import type { RemoteDesktopRequest } from 'tamber-shared/remote-desktop/requests'
import { CodedError } from '@/lib/coded-error'
import { createSerialQueue } from '@/lib/serial-queue'

/** How long a connection may take before the screen says so. */
export const REMOTE_DESKTOP_CONNECTION_TIMEOUT_MS = 60_000

/** Sends one request to the computer; what `preSend` throws keeps it on the phone. */
export type DesktopRequester = (request: RemoteDesktopRequest, preSend?: () => void) => Promise<unknown>

export interface ViewerConnectOptions {
  /**
   * An id that the computer does not list falls back to its first display; with `screen` it is not
   * looked at.
   */
  displayId?: string
  /** Go on with the viewing that a dropped link has interrupted. */
  resume: boolean
  /**
   * Goes before `resume` where the computer offers `connectionTakeover`; elsewhere `resume` is
   * sent if it is set.
   */
  takeover: boolean
  /**
   * Sent with the start if the computer offers both `autoControl` and `canControl`; otherwise the
   * start leaves it out without an error.
   */
  control: boolean
  /**
   * Cannot be combined with `screen`: the two together are refused.
   */
  handoff?: string
  screen?: { plugin: string; id: string }
  /**
   * Asked again after each wait of `connect`; once it is false, the connection ends with
   * DESKTOP_VIDEO_STOPPED.
   */
  isCurrent: () => boolean
  /** Runs before anything is started. */
  onCapabilities?: (capabilities: RemoteDesktopCapabilities) => void | Promise<void>
  /**
   * Runs after a display was found and right before the start request, so not when the
   * capabilities were refused.
   */
  onStart?: () => void
}
export interface DisplayWish {
  /** Also of a mode; the answer must have it. Only a restored display brings its own. */
  size?: { width: number; height: number }
  /**
   * Goes before `restore` and `size` when the request is chosen.
   */
  modeId?: string
  restore?: boolean
  keepVideo?: boolean
  /**
   * Without it the answer must say that control is off, and the lease gives control up.
   */
  control?: boolean
}

/**
 * Bounds an answer that differs from the wished size; an exact match or a restored display passes
 * without it.
 */
const MAX_DISPLAY_SIDE = 4096
/**
 * For a `connect` that was overtaken; `expired` is for a call whose lease is gone or replaced.
 */
const stopped = () => new CodedError('DESKTOP_VIDEO_STOPPED')
const expired = () => new CodedError('DESKTOP_LEASE_EXPIRED')

/**
 * A flag that is not listed here is dropped. `connectionTakeover` is missing, so the start of a
 * window does not send `takeover`.
 */
const KEPT_FOR_WINDOWS: DesktopCapabilityFlag[] = [
  ...(['automaticReconnect', 'videoSettings', 'trickleIce', 'channelRequests'] as const),
  ...(['autoControl', 'backgroundViewing', 'cursorOverlay', 'viewerHidden'] as const),
]
const KEPT_FOR_LIVE_SCREENS: DesktopCapabilityFlag[] = [
  ...(['automaticReconnect', 'connectionTakeover', 'videoSettings', 'trickleIce'] as const),
  ...(['channelRequests', 'autoControl', 'backgroundViewing', 'viewerHidden'] as const),
]
/**
 * Flags that are not exactly true are left out, not set to false: `autoControl: true, trickleIce:
 * false` gives just `autoControl: true`.
 */
const kept = (capabilities: RemoteDesktopCapabilities, flags: DesktopCapabilityFlag[]) =>
  Object.fromEntries(flags.filter((flag) => capabilities[flag] === true).map((flag) => [flag, true]))

/** One window shows no more than itself. */
export function handoffWindowCapabilities(capabilities: RemoteDesktopCapabilities): RemoteDesktopCapabilities {
  // The displays stay, because the start of a window still names one of them.
  const { version, enabled, canControl, platform, displays, permissions } = capabilities
  const base = { version, enabled, canControl, platform, displays, ...(permissions && { permissions }) }
  return { ...base, ...kept(capabilities, KEPT_FOR_WINDOWS), handoffWindow: true }
}

/** The device screen of a plugin is none of the computer's own displays. */
export function liveScreenCapabilities(capabilities: RemoteDesktopCapabilities): RemoteDesktopCapabilities {
  const { version, enabled, platform } = capabilities
  // With `canControl` set here, `autoControl` alone decides whether a wish for control goes with
  // the start. The empty list does no harm, as `chooseDisplay` does not read it for a screen.
  const base = { version, enabled, platform, canControl: true, displays: [] }
  return { ...base, ...kept(capabilities, KEPT_FOR_LIVE_SCREENS), liveScreens: true }
}

/**
 * One viewing of a computer's screen, from the question what it offers to the end. It has neither timers nor a
 * connection of its own: whoever holds it keeps the heartbeat and decides when to begin again.
 */
export class RemoteDesktopViewerSession {
  private readonly request: DesktopRequester
  private readonly serialize = createSerialQueue()
  /**
   * Raised by each `connect` and `stop`, so that an earlier `connect` finds its number outdated
   * and gives up.
   */
  private generation = 0
  /**
   * Changed in place while it lives and replaced by a new object at the next start; waiting calls
   * compare the object, not its id.
   */
  private active: RemoteDesktopLease | null = null
  /**
   * A fresh object for each control or display request, so that a late one can tell its own mark
   * from a newer one.
   */
  private controlPending: object | null = null
  /**
   * Counts these requests, and stops too, so that a heartbeat notices one that began and ended
   * while it waited.
   */
  private controlGeneration = 0
  /**
   * True from the wish to release until a reply says that control is off; meanwhile
   * `control(true)` is refused.
   */
  private releaseUnconfirmed = false
  /**
   * While a start is under way there is no lease yet, so `stop` leaves the wish to lock the screen
   * here.
   */
  private starting: { lockScreen: boolean } | null = null

  constructor(request: DesktopRequester) {
    this.request = request
  }

  get lease(): RemoteDesktopLease | null {
    return this.active
  }

  connect(
    options: ViewerConnectOptions,
  ): Promise<{ capabilities: RemoteDesktopCapabilities; lease: RemoteDesktopLease }> {
    // Raised before the queue is entered: a `connect` still waiting there fails at its first check
    // and sends nothing.
    this.generation += 1
    const generation = this.generation
    const check = () => {
      if (generation !== this.generation || !options.isCurrent()) throw stopped()
    }
    return this.serialize(async () => {
      check()
      // The check goes along as `preSend` and runs again after the answer, since the viewing may
      // end before or during the request.
      const offered = (await this.request({ op: 'capabilities' }, check)) as RemoteDesktopCapabilities
      check()
      const capabilities = narrow(offered, options)
      await options.onCapabilities?.(capabilities)
      check()
      const displayId = chooseDisplay(capabilities.displays, options)
      options.onStart?.()
      return { capabilities, lease: await this.start(displayId, capabilities, options, check) }
    })
  }

  async control(enabled: boolean): Promise<{ controlling: boolean }> {
    const lease = this.requireLease()
    if (this.controlPending || (enabled && this.releaseUnconfirmed)) throw new CodedError('DESKTOP_INPUT_BUSY')
    // Set before sending: if the answer is lost, the mark stays and the next undisturbed heartbeat
    // can repeat the release.
    if (!enabled) this.releaseUnconfirmed = true
    const reply = await this.whileControlPending(lease, { op: 'control', lease: lease.lease, enabled })
    // Anything but true counts as no control. If the request throws, the lease keeps its former
    // value.
    lease.controlling = (reply as { controlling?: unknown } | null)?.controlling === true
    if (!lease.controlling) this.releaseUnconfirmed = false
    return { controlling: lease.controlling }
  }

  async heartbeat(wishes: { idleMinutes?: number; lockOnExit?: boolean } = {}): Promise<{
    controlling: boolean
    shape?: unknown
  }> {
    const lease = this.requireLease()
    const pendingBefore = this.controlPending
    const { controlGeneration } = this
    const reply = (await this.request({ op: 'heartbeat', lease: lease.lease, ...wishes })) as {
      controlling?: unknown
      shape?: unknown
    } | null
    if (this.active !== lease) throw expired()
    // A reply may be older than a control request. If the count was 3 at sending and is 4 now,
    // what it says about control is ignored.
    const isUndisturbed = !pendingBefore && !this.controlPending && controlGeneration === this.controlGeneration
    if (isUndisturbed && typeof reply?.controlling === 'boolean') {
      // The computer still sees control that was given up, so the release is sent again; if that
      // fails, the heartbeat fails too.
      if (reply.controlling && this.releaseUnconfirmed) await this.control(false)
      else {
        lease.controlling = reply.controlling
        if (!reply.controlling) this.releaseUnconfirmed = false
      }
    }
    return { controlling: lease.controlling, shape: reply?.shape }
  }

  /** Another size or mode of the display that is shown. */
  async fitDisplay(wish: DisplayWish): Promise<RemoteDesktopLease & { videoKept?: true }> {
    const lease = this.requireLease()
    if (!lease.controlling) throw new CodedError('DESKTOP_VIEW_ONLY')
    if (this.controlPending) throw new CodedError('DESKTOP_INPUT_BUSY')
    // Zero sides stand for no size. A real display does not equal them, so a mode needs its size
    // for the exact comparison.
    const { size = { width: 0, height: 0 }, modeId, restore = false, keepVideo = false, control = false } = wish
    const common = { lease: lease.lease, ...(keepVideo && { keepVideo }), ...(control && { control }) }
    const request = (): RemoteDesktopRequest => {
      if (modeId !== undefined) return { op: 'resolution', ...common, modeId, temporary: true }
      if (restore) return { op: 'restoreViewerDisplay', ...common }
      return { op: 'viewerDisplay', ...common, ...size }
    }
    const reply = (await this.whileControlPending(lease, request())) as DisplayReply | null
    // Thrown before the lease is touched, so a refused answer leaves its display and control as
    // they were.
    if (!isDisplayAnswer(reply, lease.lease, { ...wish, size })) throw new CodedError('INVALID_RESPONSE')
    lease.display = reply.display
    lease.controlling = control && reply.controlling
    // A copy: later changes to the active lease do not show in it. `videoKept` needs both the wish
    // and the computer's word.
    return { ...lease, ...(keepVideo && reply.videoKept === true && { videoKept: true }) }
  }

  /** The lease is dropped at once. With `keepLease` the computer hears nothing and waits for a return. */
  stop(lockScreen = false, keepLease = false): Promise<void> {
    this.generation += 1
    if (this.starting && lockScreen) this.starting.lockScreen = true
    const lease = this.active
    // Cleared at once and not in the queue, so a control, display or heartbeat reply still on its
    // way ends as expired.
    this.active = null
    this.controlPending = null
    this.releaseUnconfirmed = false
    this.controlGeneration += 1
    return this.serialize(async () => {
      // A wish to lock the screen has to reach the computer, so it outweighs `keepLease`.
      if (lease && (lockScreen || !keepLease)) await this.sendStop(lease, lockScreen)
    })
  }

  private async start(
    displayId: string,
    capabilities: RemoteDesktopCapabilities,
    options: ViewerConnectOptions,
    check: () => void,
  ): Promise<RemoteDesktopLease> {
    const { takeover, resume, control, handoff, screen } = options
    // The local name outlives the field, so the cleanup below can still read a lock that `stop`
    // has noted.
    const marker = { lockScreen: false }
    this.starting = marker
    const request: RemoteDesktopRequest = {
      op: 'start',
      displayId,
      ...(takeover && capabilities.connectionTakeover ? { takeover: true } : resume && { resume: true }),
      ...(control && capabilities.autoControl && capabilities.canControl && { control: true }),
      ...(handoff && { handoff }),
      ...(screen && { screen }),
    }
    const lease = (await this.request(request, check).finally(() => {
      if (this.starting === marker) this.starting = null
    })) as RemoteDesktopLease
    try {
      check()
    } catch (error) {
      // Nobody waits for it any more, yet the computer thinks that somebody looks.
      await this.sendStop(lease, marker.lockScreen && !handoff && !screen).catch(() => undefined)
      throw error
    }
    // The computer must confirm what was asked for: a window by its app, a screen by the same
    // plugin and id.
    const isWindow = !handoff || typeof lease.window?.app === 'string'
    const isScreen = !screen || (lease.screen?.plugin === screen.plugin && lease.screen.id === screen.id)
    if (!isWindow || !isScreen || typeof lease?.lease !== 'string') {
      // A lease was granted, though not the one wanted; it is ended first, and a failure there
      // does not hide the error below.
      await this.sendStop(lease, false).catch(() => undefined)
      throw new CodedError('INVALID_RESPONSE')
    }
    // A new object with a strict boolean; its identity is what later calls compare.
    this.active = { ...lease, controlling: lease.controlling === true }
    return this.active
  }

  /**
   * Sends a request that may change control and marks it as pending until it ends. The lease is
   * checked before sending and after the reply, so a reply for a dropped lease ends as expired.
   */
  private async whileControlPending(lease: RemoteDesktopLease, request: RemoteDesktopRequest): Promise<unknown> {
    const check = () => {
      if (this.active !== lease) throw expired()
    }
    const pending = {}
    this.controlPending = pending
    this.controlGeneration += 1
    try {
      const reply = await this.request(request, check)
      check()
      return reply
    } finally {
      // After a stop, a new viewing may have set a mark of its own, which must stay.
      if (this.controlPending === pending) this.controlPending = null
    }
  }

  private requireLease(): RemoteDesktopLease {
    if (!this.active) throw expired()
    return this.active
  }
  /**
   * Sent without a check, because the lease is often no longer the active one by then.
   */
  private sendStop({ lease }: RemoteDesktopLease, lockScreen: boolean): Promise<unknown> {
    return this.request({ op: 'stop', lease, ...(lockScreen && { lockScreen: true }) })
  }
}

function narrow(offered: RemoteDesktopCapabilities, { resume, handoff, screen }: ViewerConnectOptions) {
  const refuse = () => new CodedError('CHANNEL_NOT_ALLOWED')
  if (offered?.version !== 1) throw refuse()
  if (offered.enabled !== true) throw new CodedError('DESKTOP_DISABLED')
  // Applies even if `takeover` is set as well.
  if (resume && !offered.automaticReconnect) throw refuse()
  if (handoff) {
    if (!offered.handoffWindow || screen) throw refuse()
    return handoffWindowCapabilities(offered)
  }
  if (!screen) return offered
  if (!offered.liveScreens) throw refuse()
  return liveScreenCapabilities(offered)
}

function chooseDisplay(displays: DesktopDisplay[], { displayId, screen }: ViewerConnectOptions): string {
  if (screen) return 'live-screen'
  const display = displays.find(({ id }) => id === displayId) ?? displays[0]
  if (!display) throw new CodedError('DESKTOP_DISPLAY_MISSING')
  return display.id
}

/**
 * What the computer is expected to send; nothing in it is relied on before `isDisplayAnswer` has
 * agreed.
 */
interface DisplayReply {
  lease: string
  display: DesktopDisplay
  controlling: boolean
  videoKept?: unknown
  viewerDisplayRequest?: { width?: unknown; height?: unknown }
}

function isDisplayAnswer(
  reply: DisplayReply | null,
  lease: string,
  { size, restore, control }: DisplayWish,
): reply is DisplayReply {
  const { id, width, height } = reply?.display ?? {}
  const isPositive = (side: unknown): side is number => Number.isFinite(side) && Number(side) > 0
  if (reply?.lease !== lease || !id || !isPositive(width) || !isPositive(height) || !size) return false
  // With `control` either boolean will do, as the computer may decline; without it only false is
  // accepted.
  if (control ? typeof reply.controlling !== 'boolean' : reply.controlling !== false) return false
  if (restore) return true
  if (width === size.width && height === size.height) return true
  const asked = reply.viewerDisplayRequest
  const isEcho = asked?.width === size.width && asked.height === size.height
  const isSide = (side: number) => Number.isSafeInteger(side) && side <= MAX_DISPLAY_SIDE
  // Cross products compare the shapes without division; the limit lets the shorter side be one
  // pixel off. For a wished 888 × 1920, 890 × 1924 differs by 288 and passes, while 880 × 1920
  // differs by 15360 and does not.
  const difference = Math.abs(width * size.height - height * size.width)
  return isEcho && isSide(width) && isSide(height) && difference <= Math.max(size.width, size.height)
}
