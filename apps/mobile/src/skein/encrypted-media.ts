import { getMobileSkeinPreferences, mobileSkeinRequiresEncryption } from '@/device-link/skein/skein-preferences'
import { CodedError } from '@/lib/coded-error'

export interface EncryptedMediaUpload {
  deviceId: string
  size: number
  contentType: string
  read: (position: number, length: number) => Promise<Uint8Array>
  signal?: AbortSignal
  assertCurrent?: () => void
}

// The peer network has no engine in this app yet: nothing can be sent over it, and what must go over it is refused.

export const canUploadEncryptedMobileMedia = (_deviceId: string): boolean => false

export async function assertMobileLegacyMediaAllowed(): Promise<void> {
  const { ready, onlyEncrypted } = getMobileSkeinPreferences()
  if (!ready || onlyEncrypted || mobileSkeinRequiresEncryption()) throw new CodedError('SKEIN_ENCRYPTED_MEDIA_REQUIRED')
}

export async function tryUploadEncryptedMobileMedia(
  upload: EncryptedMediaUpload,
): Promise<{ key: string; sha256: string } | null> {
  upload.assertCurrent?.()
  await assertMobileLegacyMediaAllowed()
  return null
}
