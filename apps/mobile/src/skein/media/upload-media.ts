import { uploadNativeMedia } from 'tamber-shared/skein/client/media-upload'
import { buildSkeinMediaKey } from 'tamber-shared/skein/media-keys'
import { currentMobileSkeinIdentity } from '@/device-link/skein/identity/identity'
import { captureSkeinScope, mobileSkeinMediaPeer } from '@/device-link/skein/skein-runtime'
import { CodedError } from '@/lib/coded-error'
import { officialMediaSlot } from './media-scope'

export interface EncryptedMediaUpload {
  deviceId: string
  size: number
  contentType: string
  read: (position: number, length: number) => Promise<Uint8Array>
  signal?: AbortSignal
  assertCurrent?: () => void
  onProgress?: (done: number, total: number) => void
}
export interface EncryptedMedia {
  key: string
  sha256: string
}

/** Null for a device that the network doesn't name. */
export async function uploadMobileSkeinMedia(upload: EncryptedMediaUpload): Promise<EncryptedMedia | null> {
  const { deviceId, size, contentType, read, signal, onProgress } = upload
  const peer = mobileSkeinMediaPeer(deviceId)
  if (!peer) return null
  const checkScope = captureSkeinScope()
  const assertCurrent = () => {
    upload.assertCurrent?.()
    checkScope()
  }
  assertCurrent()
  const identity = currentMobileSkeinIdentity()
  if (!identity) throw new CodedError('SKEIN_IDENTITY_REQUIRED')
  const engine = await identity.newCryptoEngine(assertCurrent)
  try {
    const recipient = { id: deviceId, transportKey: peer.certificate.transportKey }
    const options = { signal, assertCurrent, onProgress }
    const stored = await uploadNativeMedia(identity.api, engine, recipient, { size, read }, options)
    assertCurrent()
    const { id, headerSha256, sha256 } = stored
    const { networkId } = identity.api.certificate
    return { key: buildSkeinMediaKey({ slot: officialMediaSlot(), networkId, id, headerSha256, contentType }), sha256 }
  } finally {
    await engine.destroy()
  }
}
