import type { DeviceListItem } from '@/device-link/devices/device-list-items'

/** How many computers that are away show before somebody asks for the others. */
export const DEVICE_MANAGEMENT_OFFLINE_PREVIEW_COUNT = 3

/** Those that are away stand in the order in which they left. */
export function buildDeviceManagementSections(rows: readonly DeviceListItem[]) {
  const leftAt = ({ device }: DeviceListItem) => {
    const time = Date.parse(device.lastSeenAt ?? '')
    return Number.isNaN(time) ? Number.NEGATIVE_INFINITY : time
  }
  const offline = rows
    .filter(({ device }) => !device.online)
    .sort((a, b) => {
      if (leftAt(a) !== leftAt(b)) return leftAt(a) < leftAt(b) ? 1 : -1
      return a.device.name.localeCompare(b.device.name) || a.device.deviceId.localeCompare(b.device.deviceId)
    })
  return { online: rows.filter(({ device }) => device.online), offline }
}

export const visibleOfflineDeviceRows = (offline: readonly DeviceListItem[], expanded: boolean) =>
  expanded ? offline : offline.slice(0, DEVICE_MANAGEMENT_OFFLINE_PREVIEW_COUNT)

export const deviceManagementStatusText = ({ state, statusLabel, statusDetail }: DeviceListItem): string =>
  state === 'offline' ? statusDetail : `${statusLabel} · ${statusDetail}`
