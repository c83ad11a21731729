import { readNativeMedia } from 'tamber-shared/skein/client/media-reader'
import { uploadNativeMedia } from 'tamber-shared/skein/client/media-upload'
import { concatBytes } from 'tamber-shared/skein/encodings'
import { buildSkeinMediaKey, isSkeinMediaReference, parseSkeinMediaKey } from 'tamber-shared/skein/media-keys'
import type { HostObjects } from '../types.ts'
import type { SkeinLink } from './skein-link.ts'

/** Files for phones of the peer network lie encrypted at its service; all others go where they always went. */
export function createSkeinObjects(link: SkeinLink, slot: string, plain: HostObjects): HostObjects {
  return {
    async put(name, bytes, contentType, phoneId) {
      const transportKey = phoneId && link.keyOfConnected(phoneId)
      if (!transportKey) return plain.put(name, bytes, contentType, phoneId)
      const { client, signer } = await link.open()
      const read = async (position: number, length: number) => bytes.subarray(position, position + length)
      const source = { size: bytes.length, read }
      const { id, headerSha256 } = await uploadNativeMedia(client, signer, { id: phoneId, transportKey }, source)
      return buildSkeinMediaKey({ slot, networkId: client.certificate.networkId, id, headerSha256, contentType })
    },
    async get(ossKey) {
      if (!isSkeinMediaReference(ossKey)) return plain.get(ossKey)
      const key = parseSkeinMediaKey(ossKey)
      if (key?.slot !== slot) return null
      const { client, signer } = await link.open()
      const pieces: Uint8Array[] = []
      try {
        await readNativeMedia(client, signer, key.id, key.headerSha256, (piece) => void pieces.push(piece))
      } catch {
        return null
      }
      return concatBytes(pieces)
    },
  }
}
