/*
 * Encrypts each text before it goes into the record store and decrypts it on reading. Both
 * directions wait for one shared key, made on first need and kept beside the items.
 */
import { openRecordStore } from './indexed-db.web'
import type { SecureStore } from './secure-store-types'

interface Sealed {
  iv: Uint8Array<ArrayBuffer>
  data: ArrayBuffer
}

const records = openRecordStore('zephyn.secure')
const KEY_RECORD = 'key'
const ALGORITHM = 'AES-GCM'
/**
 * The prefix keeps a caller's key 'key' apart from `KEY_RECORD`: it becomes 'item.key'.
 */
const name = (key: string) => `item.${key}`

let loading: Promise<CryptoKey> | null = null
/** The key never leaves the browser's own keeping: scripts can use it, not read it. */
function sealingKey(): Promise<CryptoKey> {
  loading ??= (async () => {
    const stored = await records.get<CryptoKey>(KEY_RECORD)
    if (stored) return stored
    const key = await crypto.subtle.generateKey({ name: ALGORITHM, length: 256 }, false, ['encrypt', 'decrypt'])
    return records.getOrPut(KEY_RECORD, key)
  })().catch((error) => {
    // Forgets the failure, or every later call would get the same rejected promise.
    loading = null
    throw error
  })
  return loading
}

export const secureStore: SecureStore = {
  async getItem(key) {
    const sealed = await records.get<Sealed>(name(key))
    if (!sealed) return null
    const opened = crypto.subtle.decrypt({ name: ALGORITHM, iv: sealed.iv }, await sealingKey(), sealed.data)
    return new TextDecoder().decode(await opened)
  },
  async setItem(key, value) {
    // AES-GCM must not see one IV twice under the same key, so each write draws its own.
    const iv = crypto.getRandomValues(new Uint8Array(12))
    const data = await crypto.subtle.encrypt(
      { name: ALGORITHM, iv },
      await sealingKey(),
      new TextEncoder().encode(value),
    )
    await records.put(name(key), { iv, data } satisfies Sealed)
  },
  removeItem: (key) => records.delete([name(key)]),
}
