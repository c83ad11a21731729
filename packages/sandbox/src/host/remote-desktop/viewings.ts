/*
 * Grants the screen to one phone at a time by a lease that heartbeats keep alive. A viewing is
 * current while its phone is heard from; when the lease runs out it turns silent, and after a
 * further wait it is ended and the computer is put in order. Callers pass a phone's lease through
 * require first and hand the viewing they get to the other methods. A single timer serves both the
 * lease and the silent wait, so each change of state clears it before setting it anew.
 */
import { randomUUID } from 'node:crypto'
import type { Clock, Timer } from 'tamber-shared/clock'
import type { DesktopInput } from 'tamber-shared/remote-desktop/input'
import {
  REMOTE_DESKTOP_DEFAULT_IDLE_MINUTES,
  REMOTE_DESKTOP_LEASE_MS,
  type RemoteDesktopLease,
} from 'tamber-shared/remote-desktop/protocol'
import { Refusal } from '../refusal.ts'
import type { HostScreen, ScreenSize } from './host-screen.ts'

const MINUTE_MS = 60_000
const REMEMBERED_ENDS = 50

/** One phone that looks at the screen, and what has to be put back after it. */
export interface Viewing {
  lease: string
  phoneId: string
  displayId: string
  controlling: boolean
  idleMinutes: number
  lockOnExit: boolean
  /**
   * Displays whose size was changed and not yet put back. A viewing that follows takes over this
   * very set, and with it the duty to restore.
   */
  resized: Set<string>
  syncsClipboard: boolean
  /**
   * Moves only with input; heartbeats leave it alone, so a phone that merely watches still runs
   * into the idle limit.
   */
  lastInputAt: number
}
export interface ViewingWish {
  phoneId: string
  displayId: string
  takeover: boolean
  resume: boolean
  control: boolean
}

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
    // Only a current viewing blocks another phone. A silent one gives way without a takeover.
    if (this.current && !isOwn && !wish.takeover) throw new Refusal('DESKTOP_BUSY', 'Another phone has the screen')
    // Comes before the new viewing is set, because it stops the old timer, which would otherwise
    // end or lapse the old viewing later. The code is what the old lease will hear from require.
    if (before) this.forget(before, isOwn ? 'DESKTOP_LEASE_EXPIRED' : 'DESKTOP_BUSY')
    const viewing: Viewing = {
      lease: randomUUID(),
      phoneId,
      displayId: wish.displayId,
      controlling: wish.control,
      idleMinutes: before?.idleMinutes ?? REMOTE_DESKTOP_DEFAULT_IDLE_MINUTES,
      lockOnExit: before?.lockOnExit ?? false,
      resized: before?.resized ?? new Set(),
      syncsClipboard: false,
      lastInputAt: this.clock.now(),
    }
    this.current = viewing
    this.renew(viewing)
    // Keys and buttons that the earlier viewing left down must not carry over into this one.
    await this.screen.input(viewing.displayId, [{ kind: 'release' }])
    // A phone that returns keeps the sizes it chose; another phone starts with the displays at
    // their own sizes.
    if (before && !isOwn) await this.restoreSizes(viewing)
    return this.describe(viewing)
  }

  /** The viewing that this phone holds; says why when it no longer does. */
  require(phoneId: string, lease: string): Viewing {
    if (this.current?.lease === lease && this.current.phoneId === phoneId) return this.current
    throw new Refusal(this.ends.get(lease) ?? 'DESKTOP_LEASE_EXPIRED', 'This viewing has ended')
  }

  async heartbeat(viewing: Viewing, wishes: { idleMinutes?: number; lockOnExit?: boolean }): Promise<void> {
    Object.assign(viewing, wishes)
    this.renew(viewing)
    const idleMs = this.clock.now() - viewing.lastInputAt
    // Zero minutes means no idle limit. With 10, a heartbeat 600000 ms or more after the last
    // input ends the viewing.
    if (viewing.idleMinutes === 0 || idleMs < viewing.idleMinutes * MINUTE_MS) return
    await this.end(viewing, { code: 'DESKTOP_IDLE_TIMEOUT', lock: viewing.lockOnExit })
    throw new Refusal('DESKTOP_IDLE_TIMEOUT', 'Nobody has touched the screen for too long')
  }

  async control(viewing: Viewing, enabled: boolean): Promise<void> {
    viewing.controlling = enabled
    if (!enabled) await this.screen.input(viewing.displayId, [{ kind: 'release' }])
  }

  async input(viewing: Viewing, events: DesktopInput[]): Promise<void> {
    if (!viewing.controlling) throw new Refusal('DESKTOP_VIEW_ONLY', 'This phone may only look')
    viewing.lastInputAt = this.clock.now()
    await this.screen.input(viewing.displayId, events)
  }

  async resize(viewing: Viewing, size: ScreenSize | null): Promise<RemoteDesktopLease> {
    if (!viewing.controlling) throw new Refusal('DESKTOP_VIEW_ONLY', 'This phone may only look')
    // Noted before the screen is asked, so the display is restored at the end even if the call
    // fails. A null size has nothing left to restore.
    if (size) viewing.resized.add(viewing.displayId)
    else viewing.resized.delete(viewing.displayId)
    await this.screen.resize(viewing.displayId, size)
    return this.describe(viewing)
  }

  /** Puts everything back. */
  async end(viewing: Viewing, { code = 'DESKTOP_LEASE_EXPIRED', lock = false } = {}): Promise<void> {
    // Done before the first await, so the lease is refused already while the screen is still being
    // put in order.
    this.forget(viewing, code)
    await this.screen.input(viewing.displayId, [{ kind: 'release' }])
    await this.screen.stopVideo()
    await this.restoreSizes(viewing)
    if (lock) await this.screen.lock()
  }

  /** The person at the desk has had enough. */
  async endByOwner(): Promise<void> {
    if (this.current) await this.end(this.current, { code: 'DESKTOP_STOPPED' })
  }

  stop(): void {
    this.clock.clearTimeout(this.timer)
    this.screen.close()
  }

  private async describe({ lease, displayId, controlling }: Viewing): Promise<RemoteDesktopLease> {
    const displays = await this.screen.displays()
    const display = displays.find(({ id }) => id === displayId)
    if (!display) throw new Refusal('DESKTOP_DISPLAY_MISSING', 'This display is gone')
    return { lease, display, controlling }
  }

  private renew(viewing: Viewing): void {
    this.clock.clearTimeout(this.timer)
    this.timer = this.clock.setTimeout(() => void this.lapse(viewing), REMOTE_DESKTOP_LEASE_MS)
  }

  /** No word from the phone: nothing stays pressed, and the rest waits a while for its return. */
  private async lapse(viewing: Viewing): Promise<void> {
    this.forget(viewing, 'DESKTOP_LEASE_EXPIRED')
    // Must follow the forget above, which would clear it again. From here start can still find the
    // viewing and resume it with its settings.
    this.silent = viewing
    // Without an idle limit the wait is one minute; with 15 minutes it is 900000 ms.
    const patience = (viewing.idleMinutes || 1) * MINUTE_MS
    // Set before the screen calls, so the final clean-up comes even if one of them fails.
    this.timer = this.clock.setTimeout(() => void this.end(viewing, { lock: viewing.lockOnExit }), patience)
    await this.screen.input(viewing.displayId, [{ kind: 'release' }])
    await this.screen.stopVideo()
  }

  private forget(viewing: Viewing, code: string): void {
    this.clock.clearTimeout(this.timer)
    if (this.current === viewing) this.current = null
    if (this.silent === viewing) this.silent = null
    this.ends.set(viewing.lease, code)
    // A Map keeps the order of insertion, so its first key is the oldest lease; the 51st entry
    // pushes it out. A lease that lapses and then ends only has its code replaced and keeps its
    // place.
    const [oldest] = this.ends.keys()
    if (this.ends.size > REMEMBERED_ENDS && oldest !== undefined) this.ends.delete(oldest)
  }

  private async restoreSizes(viewing: Viewing): Promise<void> {
    for (const displayId of viewing.resized) await this.screen.resize(displayId, null)
    viewing.resized.clear()
  }
}
