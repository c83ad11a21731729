import type { DeviceLinkEnvelope } from 'tamber-shared/envelope'
import { remoteErrorCode } from 'tamber-shared/remote-errors'
import { asRecord } from '@/lib/read-record'
import { purgeDeviceMirrors } from './device-mirrors'
import { revokedDevicesStore } from './revoked-devices'
import { clearDeviceResponsivenessTrackingFor } from './unresponsive-devices'

/** Judged by the code alone: a host's message may quote any text, also a file named like the code. */
export function isAccessRevokedError(error: unknown): boolean {
  const code = remoteErrorCode(error)
  return code === 'ACCESS_REVOKED' || code === 'DEVICE_LINK_ACCESS_REVOKED'
}

export function markDeviceAccessRevoked(deviceId: string): void {
  revokedDevicesStore.markRevoked(deviceId)
  clearDeviceResponsivenessTrackingFor(deviceId)
  purgeDeviceMirrors(deviceId)
}

export const clearDeviceAccessRevoked = (deviceId: string): void => revokedDevicesStore.clearRevoked(deviceId)

/** True when the frame said that the sender revoked this phone's access; it is forgotten by then. */
export function applyAccessRevokedFrame(envelope: DeviceLinkEnvelope): boolean {
  if (envelope.kind !== 'link-close' || !envelope.src) return false
  if (asRecord(envelope.payload)?.reason !== 'revoked') return false
  markDeviceAccessRevoked(envelope.src)
  return true
}

/** A call that succeeds proves that access is back, unless it was revoked again while the call ran. */
export async function withAccessRevokedHandling<Result>(
  deviceId: string,
  operation: () => Promise<Result>,
): Promise<Result> {
  const token = revokedDevicesStore.getRevocationToken(deviceId)
  try {
    const result = await operation()
    if (revokedDevicesStore.getRevocationToken(deviceId) === token) clearDeviceAccessRevoked(deviceId)
    return result
  } catch (error) {
    if (isAccessRevokedError(error)) markDeviceAccessRevoked(deviceId)
    throw error
  }
}
