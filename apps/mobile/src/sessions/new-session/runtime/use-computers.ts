import { useEffect, useMemo } from 'react'
import { getMobileAuthOwner, subscribeMobileAuthOwner } from '@/auth/auth-owner'
import { toDeviceListItem } from '@/device-link/devices/device-list-items'
import { useDeviceLink } from '@/device-link/provider/device-link-context'
import type { DeviceDirectoryEntry } from '@/device-link/provider/device-link-types'
import { useRevokedDevices } from '@/device-link/provider/device-status-hooks'
import { deviceDisplayName } from '@/labels/computers/device-display-name'
import { isMobilePlatform } from '@/labels/computers/mobile-platform'
import { createStore } from '@/lib/store'
import { useStore } from '@/lib/use-store'

export interface Computer {
  deviceId: string
  name: string
  /** False: it is off, or does not let phones in; undefined: nobody has said yet. */
  isAvailable: boolean | undefined
  /** Its state in words, when there is one worth telling. */
  statusLabel?: string
}

/** As it was read last, so that the next screen has it at once. */
const directory = createStore<readonly DeviceDirectoryEntry[] | null>(null)
subscribeMobileAuthOwner(() => directory.set(null))

/** The account's computers; null until they are known. */
export function useComputers(): readonly Computer[] | null {
  const { rosterVersion, presenceVersion, status, readDeviceList, getPresenceAvailability } = useDeviceLink()
  const revoked = useRevokedDevices()
  const listed = useStore(directory)

  // biome-ignore lint/correctness/useExhaustiveDependencies: another roster is another list
  useEffect(() => {
    const owner = getMobileAuthOwner()
    readDeviceList().then(
      ({ devices }) => getMobileAuthOwner() === owner && directory.set(devices),
      () => undefined,
    )
  }, [rosterVersion, status, readDeviceList])

  // biome-ignore lint/correctness/useExhaustiveDependencies: presence is asked for, not handed over
  return useMemo(() => {
    if (!listed) return null
    const computers = listed.filter(
      ({ deviceId, isSelf, platform }) => !isSelf && !isMobilePlatform(platform) && !revoked.has(deviceId),
    )
    return computers.map((device) => {
      const { deviceId, name, remoteControlEnabled } = device
      const isAvailable = getPresenceAvailability(deviceId) ?? (device.online || undefined)
      const online = isAvailable === false ? device.online && !remoteControlEnabled : true
      const { statusLabel } = toDeviceListItem({ ...device, online })
      const status = isAvailable === false && { statusLabel }
      return { deviceId, name: deviceDisplayName(deviceId, name, computers), isAvailable, ...status }
    })
  }, [listed, revoked, presenceVersion, status, getPresenceAvailability])
}
