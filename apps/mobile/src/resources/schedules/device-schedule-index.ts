/*
 * Builds a transport from the device id and invoke function, and hands it with the optional
 * canStart check to the shared schedule index load, whose promise it returns.
 */
import type { DeviceInvoke } from '@/device-link/provider/device-link-types'
import { createMobileTamberTransport } from '@/device-link/provider/host-transport'
import { loadSharedSessionScheduleIndex } from './schedule-index-cache'
import type { SessionScheduleIndex } from './session-schedule-index'

/** The shared load for callers that have no transport at hand. */
export function loadDeviceSessionScheduleIndex(
  deviceId: string,
  invoke: DeviceInvoke,
  canStart?: () => boolean,
): Promise<SessionScheduleIndex> {
  return loadSharedSessionScheduleIndex(deviceId, createMobileTamberTransport({ deviceId, invoke }), canStart)
}
