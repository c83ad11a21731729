/*
 * Moves or downloads the file of a result to a target path. Inline bytes are tried first, then a
 * copy staged on the phone, and last the uploaded object; a result with none of these throws
 * FILE_READ_FAILED.
 */
import { decodeBase64 } from 'tamber-shared/base64'
import { CodedError } from '@/lib/coded-error'
import type { DownloadOptions } from '@/platform/files/download-types'
import { files } from '@/platform/files/files'
import { assertRoomFor, copyRemoteFile } from './copy-remote-file'
import { objectAddress } from './local-media-receipts'
import type { MediaObjects } from './media-objects'
import { peerMediaUri, releasePeerMedia } from './peer-media'
import type { RemoteMediaResult } from './remote-media'

/** Puts a computer's file where the caller wants it, whichever way it came, and leaves no other copy behind. */
export async function takeRemoteFile(
  result: RemoteMediaResult,
  target: string,
  objects: MediaObjects,
  options: Pick<DownloadOptions, 'signal' | 'onProgress'> = {},
): Promise<void> {
  const { ossKey, size = Number.POSITIVE_INFINITY } = result
  const inline = decodeBase64(result.inlineBase64)
  if (inline) return files.writeBytes(target, inline)
  const staged = peerMediaUri(result)
  if (staged) {
    await files.rename(staged, target)
    // Releasing starts the dispose function and frees the budget, so it has to follow the move. If
    // the move throws, the entry stays until its timer ends.
    releasePeerMedia(staged)
    return
  }
  if (!ossKey) throw new CodedError('FILE_READ_FAILED', 'The file did not come with the answer')
  try {
    if (Number.isFinite(size)) await assertRoomFor(size)
    const getUrl = objectAddress(await objects.presignGet(ossKey)) ?? ''
    await copyRemoteFile(getUrl, target, { ...options, maxBytes: size })
    // An unknown size is infinite and skips this check. With a known one, a mismatch removes the
    // target so that no wrong file stays behind.
    if (Number.isFinite(size) && (await files.info(target))?.size !== size) {
      await files.remove(target)
      throw new CodedError('PREVIEW_CHANGED', 'The file changed while it was read')
    }
  } finally {
    // Runs after a failure too, so the same object is not there for another try.
    objects.remove(ossKey)
  }
}
