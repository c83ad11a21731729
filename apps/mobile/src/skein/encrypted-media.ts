import { canUploadMobileSkeinMedia } from '@/device-link/skein/skein-runtime'
import { isScopedPeer } from '@/labels/computers/scoped-peers'
import { CodedError } from '@/lib/coded-error'
import { type EncryptedMedia, type EncryptedMediaUpload, uploadMobileSkeinMedia } from './media/upload-media'
import { assertMobileLegacyMediaAllowed, whenEncryptionIsChosen } from './plain-media'
import { mobileSkeinSharingMediaTarget } from './sharing/sharing-media'

/** Throws for a computer that has left the network: what was meant for it alone must not go plainly instead. */
export const canUploadEncryptedMobileMedia = (deviceId: string): boolean =>
  isScopedPeer(deviceId) ? mobileSkeinSharingMediaTarget(deviceId) !== null : canUploadMobileSkeinMedia(deviceId)

/** Null: the file may go the plain way. */
export async function tryUploadEncryptedMobileMedia(upload: EncryptedMediaUpload): Promise<EncryptedMedia | null> {
  await whenEncryptionIsChosen()
  upload.assertCurrent?.()
  if (!canUploadEncryptedMobileMedia(upload.deviceId)) {
    await assertMobileLegacyMediaAllowed()
    return null
  }
  const media = await uploadMobileSkeinMedia(upload)
  if (!media) throw new CodedError('SKEIN_MEDIA_PEER_UNAVAILABLE')
  return media
}
