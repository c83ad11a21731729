/*
 * Turns an answer about a remote file into an `OpenedFile`, trying playback, a staged file, a
 * streamed object address and at last a full download. Whoever receives it must call `release`,
 * which lets go of what stands behind the address. Where no `OpenedFile` is returned, the failing
 * paths clean up for themselves, since nobody else could.
 */
import { isLocalSkeinMediaReceipt, objectAddress } from '@/device-link/media/local-media-receipts'
import type { MediaObjects } from '@/device-link/media/media-objects'
import { newStagedPath, stageFile } from '@/device-link/media/peer-file-cache'
import { holdPeerMedia, peerMediaPlayback, peerMediaUri, releasePeerMedia } from '@/device-link/media/peer-media'
import type { RemoteMediaResult } from '@/device-link/media/remote-media'
import { takeRemoteFile } from '@/device-link/media/take-remote-file'
import { i18n } from '@/i18n/i18n'
import { CodedError, WordedError } from '@/lib/coded-error'
import { asRecord, readName } from '@/lib/read-record'
import { formatByteSize } from '../kinds/preview-kinds'
import type { OpenedFile, OpenFileOptions } from './file-source'

const UNKNOWN_TYPE = 'application/octet-stream'

/** Turns the computer's answer about a file into something that a viewer can load and let go again. */
export async function openRemoteFile(
  result: RemoteMediaResult,
  objects: MediaObjects,
  { stream, signal, onProgress, maxBytes = Number.POSITIVE_INFINITY }: OpenFileOptions = {},
): Promise<OpenedFile> {
  const { mimeType = UNKNOWN_TYPE, size = 0, ossKey } = result
  const playback = peerMediaPlayback(result)
  if (playback) return { url: playback.url, mimeType, size, release: () => playback.close() }
  const staged = peerMediaUri(result)
  // The limit is checked before anything is downloaded here. The staged file and the stored object
  // are given up first, because the throw leaves the caller without a `release`.
  if (size > maxBytes) {
    releasePeerMedia(staged)
    if (ossKey) objects.remove(ossKey)
    throw new WordedError(i18n.t('files.preview.oversize', { size: formatByteSize(size) }))
  }
  if (staged) return { url: staged, mimeType, size, release: holdPeerMedia(staged) }
  // A player gets the object's own address and can begin at once. Without `stream` the file is
  // fetched whole into a staged path.
  if (stream && ossKey) return openObject(ossKey, { mimeType, size }, objects)

  const path = await newStagedPath()
  await takeRemoteFile(result, path, objects, { signal, onProgress })
  // The file is registered with its type and size before it is held.
  if (!(await stageFile(path, { mimeType, size }))) throw new CodedError('PREVIEW_CACHE_FAILED')
  const release = holdPeerMedia(path)
  // The signal may have fired while the file was being staged, so it is looked at once more before
  // the file is handed over.
  if (!signal?.aborted) return { url: path, mimeType, size, release }
  releasePeerMedia(path)
  throw new CodedError('PREVIEW_CANCELLED')
}

async function openObject(
  ossKey: string,
  file: { mimeType: string; size: number },
  objects: MediaObjects,
): Promise<OpenedFile> {
  try {
    const answer = asRecord(await objects.presignGet(ossKey))
    const url = objectAddress(answer)
    if (!url) throw new CodedError('FILE_READ_FAILED', 'The download has no address')
    const expiresAt = readName(answer?.expiresAt) ?? undefined
    // A receipt for a file on this phone may offer protection; it lasts until `release`.
    const letGo = isLocalSkeinMediaReceipt(answer) ? answer.protectLocalFile?.() : undefined
    // The object stays until the viewer is done, because the viewer loads from its address.
    // Removing it right after presigning would cut that off.
    const release = () => {
      letGo?.()
      objects.remove(ossKey)
    }
    return { ...file, url, expiresAt, release }
  } catch (error) {
    // No `release` reaches the caller on this path, so the object is removed here.
    objects.remove(ossKey)
    throw error
  }
}
