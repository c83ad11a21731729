/*
 * Reads a remote file's result into memory. Inline bytes come first, then a staged file, then a
 * stored object.
 */
import { decodeBase64 } from 'tamber-shared/base64'
import { asRecord, readName } from '@/lib/read-record'
import { files } from '@/platform/files/files'
import type { MediaObjects } from './media-objects'
import { readMediaSource } from './media-source'
import { peerMediaUri, releasePeerMedia } from './peer-media'
import type { RemoteMediaResult } from './remote-media'

/** Gives the bytes of a computer's file, whichever way they came, and leaves no copy behind. */
export function createRemoteMediaBytes(objects: MediaObjects) {
  async function download(key: string): Promise<Uint8Array> {
    try {
      // The `await` matters: without it `finally` would remove the object while its bytes are
      // still being read.
      return await readMediaSource(readName(asRecord(await objects.presignGet(key))?.getUrl) ?? '')
    } finally {
      objects.remove(key)
    }
  }

  return async (result: RemoteMediaResult): Promise<Uint8Array> => {
    const inline = decodeBase64(result.inlineBase64)
    if (inline) return inline
    const staged = peerMediaUri(result)
    // The staged file is let go after the read, also when reading fails.
    if (staged) return files.readBytes(staged).finally(() => releasePeerMedia(staged))
    if (result.ossKey) return download(result.ossKey)
    throw new Error('The file did not come with the answer')
  }
}
