/*
 * Keeps the texts as IndexedDB records; a missing one reads as null.
 */
import { openRecordStore } from './indexed-db.web'
import type { KeyValueStore } from './key-value-store-types'

const records = openRecordStore('zephyn.key-value')

export const keyValueStore: KeyValueStore = {
  getItem: async (key) => (await records.get<string>(key)) ?? null,
  setItem: (key, value) => records.put(key, value),
  removeItem: (key) => records.delete([key]),
  getAllKeys: () => records.keys(),
  // The keys are deleted in one transaction: all of them go, or none.
  multiRemove: (keys) => records.delete(keys),
}
