import { getMobileAuthOwner, type MobileAuthOwner, subscribeMobileAuthOwner } from '@/auth/auth-owner'
import { type Clock, systemClock, type Timer } from '@/lib/clock'
import { Listeners } from '@/lib/listeners'
import type { ReadableStore } from '@/lib/store'

interface Bounds {
  lifetimeMs: number
  /** Asked at each change of the signed-in account: whether the intent is still that person's. */
  survives: (captured: MobileAuthOwner, next: MobileAuthOwner) => boolean
  /** The account that signs in takes over what came before it. */
  adopts?: boolean
}

/** What a link asked for, until a screen takes it, its time is over or the account changes. Kept in memory only. */
export class PendingIntent<Value> implements ReadableStore<Value | null> {
  private value: Value | null = null
  private readonly listeners = new Listeners()
  private readonly clock: Clock
  private timer: Timer | null = null
  private unwatch = () => {}

  constructor(clock: Clock = systemClock) {
    this.clock = clock
  }

  get = (): Value | null => this.value
  subscribe = (listener: () => void): (() => void) => this.listeners.add(listener)

  /** Without bounds it stays until it is taken or replaced. */
  set(value: Value, bounds?: Bounds): void {
    this.forget()
    this.value = value
    if (bounds) {
      this.timer = this.clock.setTimeout(() => this.clear(), bounds.lifetimeMs)
      this.watchOwner(bounds)
    }
    this.listeners.emit()
  }

  /** Silent when nothing waits. */
  clear(): void {
    if (this.value === null) return
    this.forget()
    this.listeners.emit()
  }

  /** Hands it over once; whoever takes it needs no notice. */
  take(): Value | null {
    const value = this.value
    this.forget()
    return value
  }

  private forget(): void {
    this.value = null
    this.clock.clearTimeout(this.timer)
    this.timer = null
    this.unwatch()
    this.unwatch = () => {}
  }

  private watchOwner({ survives, adopts }: Bounds): void {
    let captured = getMobileAuthOwner()
    this.unwatch = subscribeMobileAuthOwner(() => {
      const next = getMobileAuthOwner()
      if (!survives(captured, next)) this.clear()
      else if (adopts && next.accountKey) captured = next
    })
  }
}

/** Belongs to whoever is signed in, or to the first who signs in. */
export const sameOrFirstOwner = (captured: MobileAuthOwner, next: MobileAuthOwner): boolean =>
  !next.switching && (captured.accountKey === '' || captured.accountKey === next.accountKey)
