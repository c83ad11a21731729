/*
 * Works out which computers can be asked for plugins. One hook reads the device list, keeps the
 * devices with remote control enabled and names them; the other narrows given hosts to those
 * online at the moment.
 */
import { useEffect, useMemo, useState } from 'react'
import { getMobileAuthOwner, isMobileAuthOwnerCurrent } from '@/auth/auth-owner'
import { toDeviceListItems } from '@/device-link/devices/device-list-items'
import { useDeviceLinkOperations, useDeviceLinkState } from '@/device-link/provider/device-link-context'
import type { DeviceDirectoryEntry } from '@/device-link/provider/device-link-types'
import { deviceDisplayName } from '@/labels/computers/device-display-name'
import type { RemoteResourceTarget } from '@/resources/remote-collection-rows'

/** The user's computers, as far as they have plugins for phones; null until somebody has said which there are. */
export function usePluginHosts(enabled: boolean): readonly RemoteResourceTarget[] | null {
  const { readDeviceList } = useDeviceLinkOperations()
  // Both values are joined into one string, so a change of either the roster version or the status
  // makes the effect read the list again.
  const version = useDeviceLinkState(({ rosterVersion, status }) => `${rosterVersion} ${status}`)
  const [devices, setDevices] = useState<readonly DeviceDirectoryEntry[] | null>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: each change of the list is read
  useEffect(() => {
    if (!enabled) return
    // Noted before the read begins: a list that arrives after the owner has changed, or after a
    // newer read has started, is dropped. A failed read leaves the former list in place.
    const owner = getMobileAuthOwner()
    let isLatest = true
    readDeviceList().then(
      (read) => isLatest && isMobileAuthOwnerCurrent(owner) && setDevices(read.devices),
      () => undefined,
    )
    return () => {
      isLatest = false
    }
  }, [enabled, readDeviceList, version])
  // Stays null while nothing has been read; a list in which no device qualifies gives an empty
  // array instead.
  return useMemo(() => {
    const items = devices && toDeviceListItems(devices).filter(({ device }) => device.remoteControlEnabled)
    const named = items?.map(({ device }) => device) ?? []
    return (
      items && named.map(({ deviceId, name }) => ({ deviceId, deviceName: deviceDisplayName(deviceId, name, named) }))
    )
  }, [devices])
}

/** Which of them can be asked now. */
export const useReachableHosts = (hosts: readonly RemoteResourceTarget[]): readonly string[] =>
  useDeviceLinkState((link) =>
    hosts
      .map(({ deviceId }) => deviceId)
      .filter((id) => link.getConnectionState(id).status === 'online' && link.getPresenceAvailability(id) !== false),
  )
