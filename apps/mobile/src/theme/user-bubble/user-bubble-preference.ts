import { createSerialQueue } from '@/lib/serial-queue'
import { createStore } from '@/lib/store'
import { keyValueStore } from '@/platform/storage/key-value-store'
import { parseUserBubblePreference, type UserBubblePreference } from './user-bubble-colors'

const KEY = 'zephyn.mobile.user-bubble.v1'

const preference = createStore<UserBubblePreference>('default')
const write = createSerialQueue()
let saves = 0
let hasRead = false

export const userBubblePreference = { get: preference.get, subscribe: preference.subscribe }

/** Reads the stored choice, once for the life of the app. One that was made meanwhile stays. */
export async function readUserBubblePreference(): Promise<void> {
  if (hasRead) return
  hasRead = true
  const before = saves
  const stored = await keyValueStore.getItem(KEY).catch(() => undefined)
  if (stored !== undefined && saves === before) preference.set(parseUserBubblePreference(stored))
}

/** In force at once. Rejects when it could not be stored; the colour then lasts until the app ends. */
export function saveUserBubblePreference(value: unknown): Promise<void> {
  const chosen = parseUserBubblePreference(value)
  saves += 1
  preference.set(chosen)
  return write(() => (chosen === 'default' ? keyValueStore.removeItem(KEY) : keyValueStore.setItem(KEY, chosen)))
}
