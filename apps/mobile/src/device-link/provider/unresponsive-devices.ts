/*
 * Tracks which computers have stopped answering, through a breaker that decides and a store that
 * others can read. The breaker reports each change through `onOpenChanged`, which adds the device
 * to the store or removes it. The exported functions pass on to the breaker, so one breaker and
 * one store serve the whole app.
 */
import { DeviceLinkError } from '../client/device-link-error'
import { createDeviceResponsivenessBreaker } from './calls/responsiveness-breaker'
import { DeviceIdSet } from './presence/device-id-set'

export const DEVICE_RESPONSIVENESS_PROBE_CHANNEL = 'local-db:sessions:list'
export const buildDeviceResponsivenessProbeArgs = (): unknown[] => [1, 'all', { includePinned: false }]

/** Computers that are online but have stopped answering. */
class UnresponsiveDevices extends DeviceIdSet {
  /**
   * Arrow fields keep their `this`, so both can be handed on as plain callbacks.
   */
  markUnresponsive = (deviceId: string): void => this.add(deviceId)
  clearUnresponsive = (deviceId: string): void => this.delete(deviceId)
}
export const unresponsiveDevicesStore = new UnresponsiveDevices()

/** With the time a lost question takes, the return of a computer is noticed within a minute, however long it was silent. */
const LONGEST_PROBE_PAUSE_MS = 15_000

export const deviceBreaker = createDeviceResponsivenessBreaker({
  probeBackoffMaxMs: LONGEST_PROBE_PAUSE_MS,
  onOpenChanged: (deviceId, open) =>
    open ? unresponsiveDevicesStore.markUnresponsive(deviceId) : unresponsiveDevicesStore.clearUnresponsive(deviceId),
})

export const createDeviceSendCohort = (deviceId: string): number => deviceBreaker.createCohort(deviceId)
export const isDeviceProbeDue = (deviceId: string): boolean => deviceBreaker.probeDue(deviceId)
export const clearDeviceResponsivenessTrackingFor = (deviceId: string): void => deviceBreaker.clear(deviceId)

export function resetDeviceResponsivenessTracking(): void {
  deviceBreaker.resetAll()
  // Emptied here as well, so the store ends up empty whether or not a reset reports each device.
  unresponsiveDevicesStore.clearAll()
}

export const createDeviceUnresponsiveError = (deviceId: string): DeviceLinkError =>
  new DeviceLinkError('DEVICE_UNRESPONSIVE', `target device ${deviceId} is unresponsive (circuit open)`)
