import { useEffect } from 'react'
import { useAuth } from '@/auth/auth-context'
import { getMobileAuthOwner, isMobileAuthOwnerCurrent } from '@/auth/auth-owner'
import { DEVICE_LINK_API_BASE_URL } from '@/auth/session-realm'
import { buildMobileDeviceName } from '@/device-link/provider/device-name'
import { asRecord, readText } from '@/lib/read-record'
import { createStore } from '@/lib/store'
import { useStore } from '@/lib/use-store'
import { deviceInfo } from '@/platform/device/device-info'

export const SETTINGS_DEVICE_TIMEOUT_MS = 12_000
export const DEVICES_PATH = '/api/device-link/devices'

/** The name that the cloud keeps for this device, as last heard; `key` says for which account. */
const saved = createStore<{ key: string; name: string } | null>(null)
let publishes = 0

export const selfDeviceNameKey = (accountGeneration: number, deviceId: string): string =>
  `${accountGeneration}:${deviceId}`

export function publishSavedSelfDeviceName(key: string, name: string | null | undefined): void {
  publishes += 1
  saved.set(name ? { key, name } : null)
}

/** Null until the cloud has answered for the present account. */
export function useSavedSelfDeviceName(): string | null {
  const { accountGeneration, deviceId, isAuthenticated } = useAuth()
  const entry = useStore(saved)
  const isOwn = isAuthenticated && deviceId && entry?.key === selfDeviceNameKey(accountGeneration, deviceId)
  return isOwn ? entry.name : null
}

/** The name under which the others see this device. */
export function useSelfDeviceName(): string {
  const name = useSavedSelfDeviceName()
  return (
    name ?? buildMobileDeviceName({ constantsDeviceName: deviceInfo.deviceName, platform: deviceInfo.platform }).trim()
  )
}

/** Asks the cloud for the name once the screen stands, and again for another account. */
export function useSettingsDeviceDirectory(): { selfDeviceName: string | null } {
  const { accountGeneration, apiFetch, deviceId, isAuthenticated } = useAuth()
  useEffect(() => {
    if (!isAuthenticated || !deviceId) return saved.set(null)
    const key = selfDeviceNameKey(accountGeneration, deviceId)
    const owner = getMobileAuthOwner()
    const before = publishes
    apiFetch(DEVICES_PATH, { baseUrl: DEVICE_LINK_API_BASE_URL, timeoutMs: SETTINGS_DEVICE_TIMEOUT_MS }).then(
      (answer) => {
        // A name given meanwhile is newer than this list.
        if (!isMobileAuthOwnerCurrent(owner) || publishes !== before) return
        const name = nameInDirectory(answer, deviceId)
        saved.set(name ? { key, name } : null)
      },
      () => undefined,
    )
  }, [accountGeneration, apiFetch, deviceId, isAuthenticated])
  return { selfDeviceName: useSavedSelfDeviceName() }
}

function nameInDirectory(answer: unknown, deviceId: string): string | null {
  const devices = asRecord(answer)?.devices
  const own = Array.isArray(devices) ? devices.map(asRecord).find((device) => device?.deviceId === deviceId) : null
  return readText(own?.name)?.trim() || null
}
