import { Listeners } from '@/lib/listeners'
import { asRecord } from '@/lib/read-record'
import { noteScheduleEventInIndexCache } from './schedule-index-cache'

/** Events after which every schedule and run reads the same. */
const INERT = new Set<unknown>(['silenced', 'notified', 'runtime-state'])
const versions = new Map<string, number>()
const listeners = new Listeners()

/** What computers push about their schedules. Of each only this is kept: that what was read there before is old. */
export const remoteScheduleEventStore = {
  apply(deviceId: string, event: unknown): void {
    if (!deviceId || INERT.has(asRecord(event)?.type)) return
    noteScheduleEventInIndexCache(deviceId, { invalidate: true, scheduleListChanged: true })
    versions.set(deviceId, this.getVersion(deviceId) + 1)
    listeners.emit()
  },
  /** Another number after each event of the computer; 0 before the first. */
  getVersion: (deviceId: string): number => versions.get(deviceId) ?? 0,
  subscribe: (listener: () => void): (() => void) => listeners.add(listener),
  clearDevice: (deviceId: string): void => void versions.delete(deviceId),
  invalidateDeviceMirrors(_deviceIds: readonly string[]): void {},
  clearDeviceMirrorInvalidation(_deviceId: string): void {},
}
