/*
 * Chooses for each file between the encrypted media of the peer network and the plain store. On
 * put the recipient decides: a peer for whom the link finds a transport key gets an encrypted
 * upload. On get the form of the key decides, and files of a shared task are bound to that task's
 * slot both ways.
 */
import { skeinMediaBinding } from 'tamber-shared/skein'
import { readNativeMedia } from 'tamber-shared/skein/client/media-reader'
import { uploadNativeMedia } from 'tamber-shared/skein/client/media-upload'
import { concatBytes } from 'tamber-shared/skein/encodings'
import { buildSkeinMediaKey, isSkeinMediaReference, parseSkeinMediaKey } from 'tamber-shared/skein/media-keys'
import { sharingMediaSlot } from 'tamber-shared/skein/sharing/media-slot'
import type { HostObjects } from '../types.ts'
import type { SkeinLink } from './skein-link.ts'

/** Files for phones of the peer network lie encrypted at its service; all others go where they always went. */
export function createSkeinObjects(link: SkeinLink, ownSlot: string, plain: HostObjects): HostObjects {
  /** Files of a shared task open with its name alone. */
  async function slotOf(sharedTaskId: string | undefined) {
    // Own files have no binding, and put and get have to agree on that.
    if (sharedTaskId === undefined) return { slot: ownSlot }
    const { client } = await link.open()
    const { rootPublicKey, certificate } = client
    const { networkId } = certificate
    const slot = sharingMediaSlot({ rootPublicKey, networkId, kind: 'shared-task', resourceId: sharedTaskId })
    return { slot, binding: skeinMediaBinding(slot) }
  }
  return {
    async put(name, bytes, contentType, peerId) {
      const recipient = peerId ? link.recipientFor(peerId) : null
      // Without a recipient key the file goes to the plain store, which is also the way when no
      // peer is named.
      if (!recipient) return plain.put(name, bytes, contentType, peerId)
      const { delegation } = recipient
      const { client, signer } = await link.open()
      const { slot, binding } = await slotOf(delegation?.resourceId)
      // A view, not a copy; at the end it is shorter, so 4 bytes asked at position 8 of 10 give 2.
      const read = async (position: number, length: number) => bytes.subarray(position, position + length)
      const source = { size: bytes.length, read }
      const { id, headerSha256 } = await uploadNativeMedia(client, signer, recipient, source, { binding })
      const { networkId, deviceId } = client.certificate
      // Undefined for a phone, and spreading that adds nothing to the key. For a guest, deviceId
      // is this computer's own.
      const scope = delegation && {
        grantId: delegation.id,
        sharedTask: { sharedTaskId: delegation.resourceId, deviceId },
      }
      return buildSkeinMediaKey({ slot, networkId, id, headerSha256, contentType, ...scope })
    },
    async get(ossKey) {
      if (!isSkeinMediaReference(ossKey)) return plain.get(ossKey)
      const key = parseSkeinMediaKey(ossKey)
      const { slot, binding } = await slotOf(key?.sharedTask?.sharedTaskId)
      // Also catches a key that couldn't be parsed, before anything is fetched.
      if (key?.slot !== slot) return null
      const { client, signer } = await link.open()
      const pieces: Uint8Array[] = []
      try {
        const take = (piece: Uint8Array) => void pieces.push(piece)
        await readNativeMedia(client, signer, key.id, key.headerSha256, take, { binding })
      } catch {
        // Pieces read before the failure are dropped; the caller gets the whole file or null.
        return null
      }
      return concatBytes(pieces)
    },
  }
}
