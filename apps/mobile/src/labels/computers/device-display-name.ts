import { i18n } from '@/i18n/i18n'
import type { NamedDevice } from './device-identity'

const PLATFORMS: Record<string, string> = {
  darwin: 'macOS',
  win32: 'Windows',
  linux: 'Linux',
  ios: 'iOS',
  android: 'Android',
}

/** The longest name that a user may give a computer. */
export const MAX_DEVICE_NAME_LENGTH = 64

export const platformLabel = (platform: string | null | undefined): string =>
  platform ? (PLATFORMS[platform] ?? platform) : 'Unknown'

/** A device that was never named carries its id as its name. */
const readableName = ({ deviceId, name }: NamedDevice): string | null => {
  const trimmed = name?.trim()
  return trimmed && trimmed !== deviceId ? trimmed : null
}

/** A computer's name as the app shows it; namesakes are told apart by a number. */
export function deviceDisplayName(
  deviceId: string,
  name: string,
  directory: readonly NamedDevice[] = [],
  fallbackName: string = i18n.t('devices.cloudCompanion.unknownDevice'),
): string {
  const listed = directory.find((device) => device.deviceId === deviceId)
  const base = readableName({ deviceId, name }) ?? (listed && readableName(listed)) ?? fallbackName
  const isNamesake = (device: NamedDevice) =>
    (readableName(device) ?? fallbackName).toLowerCase() === base.toLowerCase()
  const namesakes = new Set([deviceId, ...directory.filter(isNamesake).map((device) => device.deviceId)])
  return namesakes.size === 1 ? base : `${base} (${[...namesakes].sort().indexOf(deviceId) + 1})`
}
