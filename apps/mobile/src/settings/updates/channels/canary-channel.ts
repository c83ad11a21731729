import { createPersistedValue } from '@/lib/persisted-value'
import { keyValueStore } from '@/platform/storage/key-value-store'

/** Set for accounts that try out what is not ready; it goes with the account. */
const canary = createPersistedValue<boolean>({
  storage: keyValueStore,
  key: 'zephyn.mobile.update.canary',
  fallback: false,
  parse: (text) => text === 'true',
  serialize: String,
})

export const hydrateCanaryChannel = canary.hydrate
export const isCanaryChannel = canary.get
export const subscribeCanaryChannel = canary.subscribe
export const syncCanaryChannel = (isCanary: boolean): Promise<void> => canary.set(isCanary === true)
export const clearCanaryChannel = (): Promise<void> => canary.set(false)
