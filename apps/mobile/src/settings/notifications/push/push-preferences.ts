import { clearMobileSkeinPush, refreshMobileSkeinPushPreferences } from '@/device-link/skein/skein-push'
import { Listeners } from '@/lib/listeners'
import { keyValueStore } from '@/platform/storage/key-value-store'
import { clearNotificationBadge } from '../badge/badge-queue'

const ENABLED_KEY = 'zephyn.push.enabled'
const PREVIEW_KEY = 'zephyn.push.preview'

/** Called with true when the account is signed out, else after a change of the preferences. */
const listeners = new Listeners<[signedOut?: true]>()
export const subscribePushPreferences = (listener: (signedOut?: true) => void): (() => void) => listeners.add(listener)
export const tellPushSignOut = (): void => listeners.emit(true)

const read = (key: string) => keyValueStore.getItem(key).catch(() => null)

/** Off until the user asks for notifications. */
export const readPushEnabled = async (): Promise<boolean> => (await read(ENABLED_KEY)) === '1'
/** Whether notifications may say what they are about. */
export const readPushPreviewEnabled = async (): Promise<boolean> => (await read(PREVIEW_KEY)) !== '0'

export async function writePushEnabled(enabled: boolean): Promise<void> {
  await keyValueStore.setItem(ENABLED_KEY, enabled ? '1' : '0')
  if (!enabled) {
    clearMobileSkeinPush()
    await clearNotificationBadge().catch(() => undefined)
  }
  listeners.emit()
}

export async function writePushPreviewEnabled(enabled: boolean): Promise<void> {
  await keyValueStore.setItem(PREVIEW_KEY, enabled ? '1' : '0')
  await refreshMobileSkeinPushPreferences()
  listeners.emit()
}
