/*
 * Builds the key-value store on `durableTexts` and adds the removal of several keys.
 */
import { durableTexts } from './durable-texts.node'
import type { KeyValueStore } from './key-value-store-types'

const texts = durableTexts('key-value')

export const keyValueStore: KeyValueStore = {
  ...texts,
  async multiRemove(keys) {
    for (const key of keys) await texts.removeItem(key)
  },
}
