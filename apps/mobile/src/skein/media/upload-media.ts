/*
 * Encrypts a file for one computer, stores it, and returns its media key and digest. The way is
 * chosen first, since it settles the client, the recipient's transport key and the place written
 * into the key. An engine made for this one upload is destroyed however the upload ends. The
 * caller's own check and the scope captured at the start are combined into one, which is asked
 * again between the steps.
 */
import { uploadNativeMedia } from 'tamber-shared/skein/client/media-upload'
import { buildSkeinMediaKey } from 'tamber-shared/skein/media-keys'
import { currentMobileSkeinIdentity } from '@/device-link/skein/identity/identity'
import { captureSkeinScope, mobileSkeinMediaPeer } from '@/device-link/skein/skein-runtime'
import { CodedError } from '@/lib/coded-error'
import { mobileSkeinSharingMediaTarget } from '../sharing/sharing-media'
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

/** Null for a device that no network names. */
export async function uploadMobileSkeinMedia(upload: EncryptedMediaUpload): Promise<EncryptedMedia | null> {
  const { deviceId, size, contentType, read, signal, onProgress } = upload
  const checkScope = captureSkeinScope()
  const assertCurrent = () => {
    upload.assertCurrent?.()
    checkScope()
  }
  const way = wayTo(deviceId, assertCurrent)
  // No engine exists yet, so there is nothing to destroy on this way out.
  if (!way) return null
  assertCurrent()
  const { api, recipient, binding, place } = way
  const engine = await way.newEngine()
  try {
    const options = { binding, signal, assertCurrent, onProgress }
    const stored = await uploadNativeMedia(api, engine, recipient, { size, read }, options)
    assertCurrent()
    const { id, headerSha256, sha256 } = stored
    const { networkId } = api.certificate
    // In the phone's own network the place is just a slot. A grant or shared task in the key would
    // make assertOwnMedia refuse it later.
    return { key: buildSkeinMediaKey({ ...place, networkId, id, headerSha256, contentType }), sha256 }
  } finally {
    await engine.destroy()
  }
}

/** To a computer of the phone's own network, or to one that shares a task with the user. */
function wayTo(deviceId: string, assertCurrent: () => void) {
  // Shared tasks come first; a device found there is never looked up among the phone's own peers.
  const target = mobileSkeinSharingMediaTarget(deviceId)
  if (target) {
    const { api, binding, slot, transportKey, sharedTaskId } = target
    return {
      ...{ api, binding, recipient: { id: target.recipient, transportKey } },
      place: { slot, grantId: api.delegation?.id, sharedTask: { sharedTaskId, deviceId: api.identity.deviceId } },
      newEngine: () => target.newEngine(assertCurrent),
    }
  }
  const peer = mobileSkeinMediaPeer(deviceId)
  if (!peer) return null
  const identity = currentMobileSkeinIdentity()
  // This throws where an unknown device gives null: the network does name the computer, so the
  // caller must not take it for one outside.
  if (!identity) throw new CodedError('SKEIN_IDENTITY_REQUIRED')
  return {
    ...{ api: identity.api, binding: undefined },
    recipient: { id: deviceId, transportKey: peer.certificate.transportKey },
    place: { slot: officialMediaSlot() },
    newEngine: () => identity.newCryptoEngine(assertCurrent),
  }
}
