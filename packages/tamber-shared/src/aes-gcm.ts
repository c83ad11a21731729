const NONCE_BYTES = 12
/** The browser's types rule out memory that is shared with workers; there is none. */
const owned = (bytes: Uint8Array) => bytes as Uint8Array<ArrayBuffer>

/** AES-256-GCM by the platform: the sealed bytes are a nonce of 12, the text, and a tag of 16. */
export interface AesGcm<Key = unknown> {
  /** Once for each key: to hand it over takes as long as to use it. */
  importKey(bytes: Uint8Array): Promise<Key>
  encrypt(key: Key, nonce: Uint8Array, text: Uint8Array, beside: Uint8Array): Promise<Uint8Array>
  /** Rejects when a single bit differs. */
  decrypt(key: Key, sealed: Uint8Array, beside: Uint8Array): Promise<Uint8Array>
}

/** By Web Crypto, which browsers and Node have. */
const ownWebAesGcm: AesGcm<CryptoKey> = {
  importKey: (bytes) => crypto.subtle.importKey('raw', owned(bytes), 'AES-GCM', false, ['encrypt', 'decrypt']),
  async encrypt(key, nonce, text, beside) {
    const options = { name: 'AES-GCM', iv: owned(nonce), additionalData: owned(beside) }
    const sealed = await crypto.subtle.encrypt(options, key, owned(text))
    const combined = new Uint8Array(nonce.length + sealed.byteLength)
    combined.set(nonce)
    combined.set(new Uint8Array(sealed), nonce.length)
    return combined
  },
  async decrypt(key, sealed, beside) {
    const options = { name: 'AES-GCM', iv: owned(sealed.subarray(0, NONCE_BYTES)), additionalData: owned(beside) }
    return new Uint8Array(await crypto.subtle.decrypt(options, key, owned(sealed.subarray(NONCE_BYTES))))
  },
}
export const webAesGcm: AesGcm = ownWebAesGcm
