/*
 * Decides whether the app listens for chat notifications itself, from the user's choice, the
 * native service's pause state and signs of where the device is. Reading always asks storage and
 * the service afresh; subscribers are told only that a write has finished and must read again.
 */
import { getActiveMobileSessionRealm } from '@/auth/session-realm'
import { Listeners } from '@/lib/listeners'
import { getPreferredLocales } from '@/platform/device/locale'
import { keyValueStore } from '@/platform/storage/key-value-store'
import { readAndroidPushAvailability } from '../push/push-availability'
import { ChatNotificationsNative } from './chat-notifications-native'

export const CHAT_BACKGROUND_MODES = ['auto', 'on', 'off'] as const
export type ChatBackgroundMode = (typeof CHAT_BACKGROUND_MODES)[number]

const KEY = 'zephyn.push.background'
/**
 * A missing key or any other text counts as `auto`.
 */
const STORED = { '1': 'on', '0': 'off' } as const
const CHINESE_TIME_ZONES = ['Asia/Shanghai', 'Asia/Chongqing']

const listeners = new Listeners()
export const subscribeChatBackground = (listener: () => void): (() => void) => listeners.add(listener)

/** This device can listen for notifications by itself. */
export const isChatBackgroundSupported = (): boolean => ChatNotificationsNative !== null

export async function readChatBackgroundMode(): Promise<ChatBackgroundMode> {
  // A paused service overrules the stored choice, even a stored `on`.
  if (await ChatNotificationsNative?.isPaused()) return 'off'
  const stored = await keyValueStore.getItem(KEY).catch(() => null)
  return STORED[stored as keyof typeof STORED] ?? 'auto'
}

/** In "auto", only where the system's push service is known to work does the app leave it to that. */
export async function readChatBackgroundEnabled(): Promise<boolean> {
  if (!isChatBackgroundSupported()) return false
  const mode = await readChatBackgroundMode()
  // With `auto`, a device set to the Shanghai time zone listens even if push is available;
  // elsewhere it listens only if push is not.
  return mode === 'auto' ? isInChina() || readAndroidPushAvailability() !== 'available' : mode === 'on'
}

/**
 * One sign is enough; `zh-CN`, `zh_CN` and `zh-Hans-CN` all match as language tags.
 */
function isInChina(): boolean {
  return (
    getActiveMobileSessionRealm() === 'cn' ||
    getPreferredLocales().some((tag) => /[-_]CN\b/i.test(tag)) ||
    CHINESE_TIME_ZONES.includes(Intl.DateTimeFormat().resolvedOptions().timeZone)
  )
}

export async function writeChatBackgroundMode(mode: ChatBackgroundMode): Promise<void> {
  if (mode === 'off') await ChatNotificationsNative?.stop()
  if (mode === 'auto') await keyValueStore.removeItem(KEY)
  else await keyValueStore.setItem(KEY, mode === 'on' ? '1' : '0')
  if (mode !== 'off') await ChatNotificationsNative?.resume()
  // Comes last, so that listeners who read the mode at once find the new one. A failed step above
  // rejects and skips it.
  listeners.emit()
}
