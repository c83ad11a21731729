import { createStore } from '@/lib/store'

/** A set of devices that screens follow: every change gives a new snapshot. */
export class DeviceIdSet {
  readonly ids = createStore<ReadonlySet<string>>(new Set())

  getSnapshot = this.ids.get
  subscribe = this.ids.subscribe
  has = (deviceId: string): boolean => this.ids.get().has(deviceId)

  add(deviceId: string): void {
    if (deviceId && !this.has(deviceId)) this.ids.set((ids) => new Set(ids).add(deviceId))
  }

  delete(deviceId: string): void {
    if (this.has(deviceId)) this.ids.set((ids) => new Set([...ids].filter((id) => id !== deviceId)))
  }

  clearAll(): void {
    if (this.ids.get().size > 0) this.ids.set(new Set())
  }
}
