/*
 * Seals and opens bytes with AES-GCM through expo-crypto, behind the shared AesGcm interface.
 */
import { AESEncryptionKey, AESSealedData, aesDecryptAsync, aesEncryptAsync } from 'expo-crypto'
import type { AesGcm } from 'tamber-shared/aes-gcm'

const ownAesGcm: AesGcm<AESEncryptionKey> = {
  importKey: (bytes) => AESEncryptionKey.import(bytes),
  async encrypt(key, nonce, text, additionalData) {
    const sealed = await aesEncryptAsync(text, key, { nonce: { bytes: nonce }, tagLength: 16, additionalData })
    return sealed.combined()
  },
  async decrypt(key, sealed, additionalData) {
    // Must match what encrypt returns: combined() puts the nonce, the ciphertext and the tag in
    // one run of bytes.
    const data = AESSealedData.fromCombined(sealed, { ivLength: 12, tagLength: 16 })
    return aesDecryptAsync(data, key, { additionalData })
  },
}
export const aesGcm: AesGcm = ownAesGcm
