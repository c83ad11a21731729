import { isMobilePlatform } from '@/labels/computers/mobile-platform'
import { appTexts, presentationDate, presentationText, type TextSource } from '@/labels/presentation-text'
import { readMoment } from '@/lib/read-record'
import type { DeviceDirectoryEntry } from '../provider/device-link-types'

export type DeviceAccessState = 'self' | 'access_revoked' | 'offline' | 'remote_disabled' | 'busy' | 'ready'

/** A computer of the account with what the phone may do there. */
export interface DeviceListItem {
  readonly device: DeviceDirectoryEntry
  readonly state: DeviceAccessState
  /** Its tasks and screens can be opened now. */
  readonly canOpen: boolean
  readonly statusLabel: string
  readonly statusDetail: string
}

const NONE: ReadonlySet<string> = new Set()
const MINUTE_MS = 60_000
const PREFIX = 'devices.presentation.deviceList.'

/** Key and fallback of each state's label and detail; an offline computer tells when it was last seen. */
const STATUS_TEXTS: Record<DeviceAccessState, { label: [string, string]; detail?: [string, string] }> = {
  ready: { label: ['status.ready', '可控制'], detail: ['detail.ready', '已允许远程控制'] },
  busy: { label: ['status.busy', '运行中'], detail: ['detail.busy', '电脑端正在处理任务'] },
  offline: { label: ['status.offline', '离线'] },
  remote_disabled: {
    label: ['status.remoteDisabled', '未开启远程控制'],
    detail: ['detail.remoteDisabled', '在电脑端设置里打开允许远程控制'],
  },
  access_revoked: {
    label: ['status.accessRevoked', '已撤销访问权限'],
    detail: ['detail.accessRevoked', '需要在电脑端恢复这台手机的访问权限'],
  },
  self: { label: ['status.self', '本机'], detail: ['detail.self', '当前手机'] },
}

export function deviceAccessState(
  device: DeviceDirectoryEntry,
  revoked: ReadonlySet<string> = NONE,
): DeviceAccessState {
  if (device.isSelf) return 'self'
  if (revoked.has(device.deviceId)) return 'access_revoked'
  if (!device.online) return 'offline'
  if (!device.remoteControlEnabled) return 'remote_disabled'
  return device.busy ? 'busy' : 'ready'
}

export const isControllableDevice = (device: DeviceDirectoryEntry): boolean =>
  device.online && device.remoteControlEnabled && !device.isSelf && !isMobilePlatform(device.platform)

export function toDeviceListItem(
  device: DeviceDirectoryEntry,
  now: number = Date.now(),
  revoked: ReadonlySet<string> = NONE,
  localizer: TextSource = appTexts,
): DeviceListItem {
  const state = deviceAccessState(device, revoked)
  const { label, detail } = STATUS_TEXTS[state]
  const text = ([key, fallback]: [string, string]) => presentationText(localizer, PREFIX + key, fallback)
  return {
    device,
    state,
    canOpen: isControllableDevice(device) && (state === 'ready' || state === 'busy'),
    statusLabel: text(label),
    statusDetail: detail ? text(detail) : lastSeenText(device.lastSeenAt, now, localizer),
  }
}

/** The computers of the account, those that can be opened first. Phones are no computers. */
export function toDeviceListItems(
  devices: readonly DeviceDirectoryEntry[],
  now: number = Date.now(),
  revoked: ReadonlySet<string> = NONE,
  localizer: TextSource = appTexts,
): DeviceListItem[] {
  return devices
    .filter((device) => !device.isSelf && !isMobilePlatform(device.platform))
    .map((device) => toDeviceListItem(device, now, revoked, localizer))
    .sort((a, b) => Number(b.canOpen) - Number(a.canOpen) || compareDevicesByName(a.device, b.device))
}

export const compareDevicesByName = (a: DeviceDirectoryEntry, b: DeviceDirectoryEntry): number =>
  a.name.localeCompare(b.name) || a.deviceId.localeCompare(b.deviceId)

function lastSeenText(lastSeenAt: string | null | undefined, now: number, localizer: TextSource): string {
  const text = (key: string, fallback: string, values?: Record<string, unknown>) =>
    presentationText(localizer, `${PREFIX}lastSeen.${key}`, fallback, values)
  if (!lastSeenAt) return text('never', '从未上线')
  const seen = readMoment(lastSeenAt)
  if (seen === null) return text('unknown', '上次在线时间未知')
  const minutes = Math.max(0, Math.floor((now - seen) / MINUTE_MS))
  if (minutes < 1) return text('justNow', '刚刚在线')
  if (minutes < 60) return text('minutesAgo', `${minutes} 分钟前在线`, { count: minutes })
  const hours = Math.floor(minutes / 60)
  if (hours < 24) return text('hoursAgo', `${hours} 小时前在线`, { count: hours })
  const days = Math.floor(hours / 24)
  if (days < 7) return text('daysAgo', `${days} 天前在线`, { count: days })
  const date = presentationDate(localizer, new Date(seen))
  return text('onDate', `上次在线 ${date}`, { date })
}
