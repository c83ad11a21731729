import { toDeviceListItems } from '@/device-link/devices/device-list-items'
import type { DeviceDirectoryEntry, DeviceLinkOperations } from '@/device-link/provider/device-link-types'
import { deviceDisplayName } from '@/labels/computers/device-display-name'

/** Another of the user's computers, on which an agent could run. */
export interface RemoteAgentDevice {
  deviceId: string
  name: string
  canOpen: boolean
}

interface Selection {
  devices: readonly DeviceDirectoryEntry[]
  controlledDeviceId: string
  /** Listed even when nobody is there now: somebody has chosen them. */
  keepDeviceIds: readonly string[]
  revokedDeviceIds: ReadonlySet<string>
  now?: number
}

export function selectRemoteAgentDevices(selection: Selection): RemoteAgentDevice[] {
  const { devices, controlledDeviceId, keepDeviceIds, revokedDeviceIds, now } = selection
  return toDeviceListItems(devices, now, revokedDeviceIds).flatMap(({ device: { deviceId, name }, state, canOpen }) => {
    const isLeftOut =
      deviceId === controlledDeviceId || state === 'access_revoked' || (!canOpen && !keepDeviceIds.includes(deviceId))
    return isLeftOut ? [] : [{ deviceId, name: deviceDisplayName(deviceId, name, devices), canOpen }]
  })
}

/** The list with what is known of the moment: computers come and go more often than it is read. */
export function atThisMoment(
  devices: readonly DeviceDirectoryEntry[],
  isAvailable: DeviceLinkOperations['getPresenceAvailability'],
): DeviceDirectoryEntry[] {
  return devices.map((device) => {
    const isThere = isAvailable(device.deviceId)
    if (isThere === undefined) return device
    return { ...device, online: isThere, remoteControlEnabled: isThere || device.remoteControlEnabled }
  })
}
