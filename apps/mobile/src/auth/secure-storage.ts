import { secureStore } from '@/platform/storage/secure-store'

export interface SecureItemOptions {
  /** Readable only while the device is unlocked, and never carried to another device or into a backup. */
  thisDeviceOnly?: boolean
}

export function getSecureItem(key: string): Promise<string | null> {
  return secureStore.getItem(key)
}

export function setSecureItem(key: string, value: string, options?: SecureItemOptions): Promise<void> {
  return secureStore.setItem(key, value, options)
}

export function deleteSecureItem(key: string): Promise<void> {
  return secureStore.removeItem(key)
}
