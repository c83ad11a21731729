import type { Clock, Timer } from 'tamber-shared/clock'
import { type DesktopInput, isLiveScreenOnlyInput } from 'tamber-shared/remote-desktop/input'
import {
  REMOTE_DESKTOP_DEFAULT_IDLE_MINUTES,
  REMOTE_DESKTOP_LEASE_MS,
  type RemoteDesktopLease,
} from 'tamber-shared/remote-desktop/protocol'
import { Refusal } from '../refusal.ts'
import { DEVICE_SURFACE, type HostScreen, type ScreenSize, WINDOW_SURFACE } from './host-screen.ts'

const MINUTE_MS = 60_000
const REMEMBERED_ENDS = 50

/** What a single window or device is called; a display needs no name. */
export type Subject = Pick<RemoteDesktopLease, 'window' | 'screen'>

/** One phone that looks at the screen, and what has to be put back after it. */
export interface Viewing {
  lease: string
  phoneId: string
  surfaceId: string
  subject: Subject
  controlling: boolean
  idleMinutes: number
  lockOnExit: boolean
  resized: Set<string>
  syncsClipboard: boolean
  lastInputAt: number
}
export interface ViewingWish {
  phoneId: string
  surfaceId: string
  subject?: Subject
  takeover: boolean
  resume: boolean
  control: boolean
}

const goneCode = (surfaceId: string) => {
  if (surfaceId.startsWith(WINDOW_SURFACE)) return 'DESKTOP_HANDOFF_ENDED'
  return surfaceId.startsWith(DEVICE_SURFACE) ? 'DESKTOP_SCREEN_NOT_RUNNING' : 'DESKTOP_DISPLAY_MISSING'
}
const isPartOf = (surfaceId: string) => surfaceId.startsWith(WINDOW_SURFACE) || surfaceId.startsWith(DEVICE_SURFACE)

/** Who looks at the screen: one phone at a time. Whatever becomes of it, the computer is put in order afterwards. */
export class Viewings {
  private readonly screen: HostScreen
  private readonly clock: Clock
  private current: Viewing | null = null
  /** Its phone fell silent and may still come back. */
  private silent: Viewing | null = null
  private timer: Timer | null = null
  /** Why earlier viewings ended, for the phone that still asks. */
  private readonly ends = new Map<string, string>()

  constructor(screen: HostScreen, clock: Clock) {
    this.screen = screen
    this.clock = clock
  }

  async start(wish: ViewingWish): Promise<RemoteDesktopLease> {
    const { phoneId, resume } = wish
    const before = this.current ?? this.silent
    const isOwn = before?.phoneId === phoneId
    if (resume && !isOwn) throw new Refusal('DESKTOP_LEASE_EXPIRED', 'There is nothing to go on with')
    if (this.current && !isOwn && !wish.takeover) throw new Refusal('DESKTOP_BUSY', 'Another phone has the screen')
    const wasSilent = before === this.silent
    if (before) this.forget(before, isOwn ? 'DESKTOP_LEASE_EXPIRED' : 'DESKTOP_BUSY')
    // A phone that comes back finds the desktop as it left it; any other viewing begins with one in order.
    const goesOn = isOwn && isPartOf(wish.surfaceId) === isPartOf(before.surfaceId) ? before : null
    const viewing: Viewing = {
      lease: globalThis.crypto.randomUUID(),
      phoneId,
      surfaceId: wish.surfaceId,
      subject: wish.subject ?? {},
      controlling: wish.control,
      idleMinutes: goesOn?.idleMinutes ?? REMOTE_DESKTOP_DEFAULT_IDLE_MINUTES,
      lockOnExit: goesOn?.lockOnExit ?? false,
      resized: goesOn?.resized ?? new Set(),
      syncsClipboard: false,
      lastInputAt: this.clock.now(),
    }
    this.current = viewing
    this.renew(viewing)
    await this.screen.input(viewing.surfaceId, [{ kind: 'release' }])
    if (before && !goesOn) await this.putInOrder(before, isOwn && wasSilent && before.lockOnExit)
    return this.describe(viewing)
  }

  /** The viewing that this phone holds; says why when it no longer does. */
  require(phoneId: string, lease: string): Viewing {
    if (this.current?.lease === lease && this.current.phoneId === phoneId) return this.current
    throw new Refusal(this.ends.get(lease) ?? 'DESKTOP_LEASE_EXPIRED', 'This viewing has ended')
  }

  /** Gives the size of what is shown now. */
  async heartbeat(
    viewing: Viewing,
    wishes: { idleMinutes?: number; lockOnExit?: boolean },
  ): Promise<ScreenSize | undefined> {
    Object.assign(viewing, wishes)
    this.renew(viewing)
    const { surfaceId } = viewing
    const surface = await this.screen.surface(surfaceId)
    if (!surface) {
      await this.end(viewing, { code: goneCode(surfaceId) })
      throw new Refusal(goneCode(surfaceId), 'It was closed on the computer')
    }
    const { width, height } = surface
    const idleMs = this.clock.now() - viewing.lastInputAt
    if (viewing.idleMinutes === 0 || idleMs < viewing.idleMinutes * MINUTE_MS) return { width, height }
    await this.end(viewing, { code: 'DESKTOP_IDLE_TIMEOUT', lock: viewing.lockOnExit })
    throw new Refusal('DESKTOP_IDLE_TIMEOUT', 'Nobody has touched the screen for too long')
  }

  async control(viewing: Viewing, enabled: boolean): Promise<void> {
    viewing.controlling = enabled
    if (!enabled) await this.screen.input(viewing.surfaceId, [{ kind: 'release' }])
  }

  async input(viewing: Viewing, events: DesktopInput[]): Promise<void> {
    if (!viewing.controlling) throw new Refusal('DESKTOP_VIEW_ONLY', 'This phone may only look')
    const isDevice = viewing.surfaceId.startsWith(DEVICE_SURFACE)
    if (!isDevice && events.some(isLiveScreenOnlyInput))
      throw new Refusal('DESKTOP_INPUT_UNSUPPORTED', 'Only devices are touched')
    viewing.lastInputAt = this.clock.now()
    await this.screen.input(viewing.surfaceId, events)
  }

  async resize(viewing: Viewing, size: ScreenSize | null): Promise<RemoteDesktopLease> {
    if (!viewing.controlling) throw new Refusal('DESKTOP_VIEW_ONLY', 'This phone may only look')
    if (isPartOf(viewing.surfaceId)) throw new Refusal('DESKTOP_HANDOFF_WINDOW_ONLY', 'Only displays change their size')
    if (size) viewing.resized.add(viewing.surfaceId)
    else viewing.resized.delete(viewing.surfaceId)
    await this.screen.resize(viewing.surfaceId, size)
    return this.describe(viewing)
  }

  /** Puts everything back. */
  async end(viewing: Viewing, { code = 'DESKTOP_LEASE_EXPIRED', lock = false } = {}): Promise<void> {
    this.forget(viewing, code)
    await this.screen.input(viewing.surfaceId, [{ kind: 'release' }])
    await this.screen.stopVideo()
    await this.putInOrder(viewing, lock)
  }

  /** The person at the desk has had enough. */
  async endByOwner(): Promise<void> {
    if (this.current) await this.end(this.current, { code: 'DESKTOP_STOPPED' })
  }

  stop(): void {
    this.clock.clearTimeout(this.timer)
    this.screen.close()
  }

  private async describe({ lease, surfaceId, subject, controlling }: Viewing): Promise<RemoteDesktopLease> {
    const display = await this.screen.surface(surfaceId)
    if (!display) throw new Refusal(goneCode(surfaceId), 'There is nothing to show')
    return { lease, display, controlling, ...subject }
  }

  private renew(viewing: Viewing): void {
    this.clock.clearTimeout(this.timer)
    this.timer = this.clock.setTimeout(() => void this.lapse(viewing), REMOTE_DESKTOP_LEASE_MS)
  }

  /** No word from the phone: nothing stays pressed, and the rest waits a while for its return. */
  private async lapse(viewing: Viewing): Promise<void> {
    this.forget(viewing, 'DESKTOP_LEASE_EXPIRED')
    this.silent = viewing
    const patience = (viewing.idleMinutes || 1) * MINUTE_MS
    this.timer = this.clock.setTimeout(() => void this.end(viewing, { lock: viewing.lockOnExit }), patience)
    await this.screen.input(viewing.surfaceId, [{ kind: 'release' }])
    await this.screen.stopVideo()
  }

  private forget(viewing: Viewing, code: string): void {
    this.clock.clearTimeout(this.timer)
    if (this.current === viewing) this.current = null
    if (this.silent === viewing) this.silent = null
    this.ends.set(viewing.lease, code)
    const [oldest] = this.ends.keys()
    if (this.ends.size > REMEMBERED_ENDS && oldest !== undefined) this.ends.delete(oldest)
  }

  /** As somebody at the desk has it: sizes, sound, and a display that can be seen. */
  private async putInOrder(viewing: Viewing, lock: boolean): Promise<void> {
    for (const displayId of viewing.resized) await this.screen.resize(displayId, null)
    viewing.resized.clear()
    await this.screen.mute(false)
    if (lock) await this.screen.lock()
    await this.screen.cover(false)
  }
}
