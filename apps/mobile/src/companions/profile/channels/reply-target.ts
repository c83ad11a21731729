import { useEffect } from 'react'
import { createPersistedValue } from '@/lib/persisted-value'
import { useStore } from '@/lib/use-store'
import { keyValueStore } from '@/platform/storage/key-value-store'

/** Whether the chats in which companions answer are listed at once. One choice for the whole app. */
const preference = createPersistedValue({
  storage: keyValueStore,
  key: 'zephyn.mobile.companion-reply-target.v1',
  fallback: false,
  parse: (text) => text === 'true',
  serialize: String,
})

export const saveCompanionReplyTargetPreference = (isOn: boolean): Promise<void> => preference.set(isOn)

export function useCompanionReplyTargetPreference(): boolean {
  useEffect(() => void preference.hydrate(), [])
  return useStore(preference)
}
