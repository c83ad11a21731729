import type { SessionScheduleIndex } from '@/resources/session-schedule-index'
import type { DeviceInvoke } from './device-link-types'
import { createMobileTamberTransport } from './host-transport'
import { loadSharedSessionScheduleIndex } from './schedule-index-cache'

/** The shared load for callers that have no transport at hand. */
export function loadDeviceSessionScheduleIndex(
  deviceId: string,
  invoke: DeviceInvoke,
  canStart?: () => boolean,
): Promise<SessionScheduleIndex> {
  return loadSharedSessionScheduleIndex(deviceId, createMobileTamberTransport({ deviceId, invoke }), canStart)
}
