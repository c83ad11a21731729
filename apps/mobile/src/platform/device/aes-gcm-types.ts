/** AES-256-GCM by the platform: the sealed bytes are a nonce of 12, the text, and a tag of 16. */
export interface AesGcm<Key = unknown> {
  /** Once for each key: to hand it over takes as long as to use it. */
  importKey(bytes: Uint8Array): Promise<Key>
  encrypt(key: Key, nonce: Uint8Array, text: Uint8Array, beside: Uint8Array): Promise<Uint8Array>
  /** Rejects when a single bit differs. */
  decrypt(key: Key, sealed: Uint8Array, beside: Uint8Array): Promise<Uint8Array>
}
