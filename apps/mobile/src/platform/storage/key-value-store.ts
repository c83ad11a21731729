/*
 * Passes calls on to expo-sqlite's key-value storage. `multiRemove` deletes one key after another,
 * so a failure leaves the earlier ones removed and the later ones in place.
 */
import storage from 'expo-sqlite/kv-store'
import type { KeyValueStore } from './key-value-store-types'

export const keyValueStore: KeyValueStore = {
  getItem: (key) => storage.getItemAsync(key),
  setItem: (key, value) => storage.setItemAsync(key, value),
  removeItem: async (key) => void (await storage.removeItemAsync(key)),
  getAllKeys: () => storage.getAllKeysAsync(),
  async multiRemove(keys) {
    for (const key of keys) await storage.removeItemAsync(key)
  },
}
