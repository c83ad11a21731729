/*
 * Keeps device ids in a private set and hands out a separate copy, replaced on each real change.
 * Callers can therefore compare snapshots by identity, and a call that changes nothing wakes
 * nobody.
 */
import { Listeners } from '@/lib/listeners'

/** A set of devices that screens follow: every change gives a new snapshot. */
export class DeviceIdSet {
  private readonly ids = new Set<string>()
  private readonly listeners = new Listeners()
  private snapshot: ReadonlySet<string> = new Set()

  has = (deviceId: string): boolean => this.ids.has(deviceId)
  getSnapshot = (): ReadonlySet<string> => this.snapshot
  subscribe = (listener: () => void): (() => void) => this.listeners.add(listener)

  add(deviceId: string): void {
    if (!deviceId || this.ids.has(deviceId)) return
    this.ids.add(deviceId)
    this.publish()
  }

  delete(deviceId: string): void {
    if (this.ids.delete(deviceId)) this.publish()
  }

  clearAll(): void {
    if (this.ids.size === 0) return
    this.ids.clear()
    this.publish()
  }

  private publish(): void {
    // Copied before the listeners run, so that they already read the new state.
    this.snapshot = new Set(this.ids)
    this.listeners.emit()
  }
}
