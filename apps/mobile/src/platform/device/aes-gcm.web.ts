import type { AesGcm } from './aes-gcm-types'

const NONCE_BYTES = 12
const owned = (bytes: Uint8Array) => new Uint8Array(bytes)

const ownAesGcm: AesGcm<CryptoKey> = {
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
    const options = { name: 'AES-GCM', iv: owned(sealed.slice(0, NONCE_BYTES)), additionalData: owned(beside) }
    return new Uint8Array(await crypto.subtle.decrypt(options, key, owned(sealed.slice(NONCE_BYTES))))
  },
}
export const aesGcm: AesGcm = ownAesGcm
