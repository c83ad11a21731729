/** AES-256-GCM by the platform: the sealed bytes are a nonce of 12, the text, and a tag of 16. */
export interface AesGcm {
  encrypt(key: Uint8Array, nonce: Uint8Array, text: Uint8Array, beside: Uint8Array): Promise<Uint8Array>
  /** Rejects when a single bit differs. */
  decrypt(key: Uint8Array, sealed: Uint8Array, beside: Uint8Array): Promise<Uint8Array>
}
