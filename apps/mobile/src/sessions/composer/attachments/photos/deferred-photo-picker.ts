/*
 * Lets the user pick photos and videos whose bytes are fetched only when an upload resolves them.
 * Picking returns candidates with a preview or no address at all; `resolve` then loads the file,
 * converts a picture if needed and returns the final fields. Each candidate holds its picker item
 * until it is consumed or abandoned, after which it can no longer be loaded. Picker errors are
 * replaced by worded ones on the way out.
 */
import { i18n } from '@/i18n/i18n'
import { errorCode, WordedError } from '@/lib/coded-error'
import { findNativeModule } from '@/platform/device/native-module'
import { buildMobileImageAttachmentCandidate } from '../image-attachments'
import { removeTemporaryFiles } from '../temporary-files'
import type { AttachmentUploadCandidate, ResolvedCandidate } from '../uploads/upload-candidate'

export interface DeferredPhoto {
  id: string
  mediaType: 'image' | 'video'
  previewUri: string
  name: string
  width?: number
  height?: number
}
export interface LoadedPhoto {
  uri?: string
  fileName?: string
  fileSize?: number
  mimeType?: string
}
/** The app's own picker: it names photos at once and fetches their bytes when they are wanted. */
export interface PhotoPickerModule {
  pickMedia(options: { limit: number; videos: boolean }): Promise<DeferredPhoto[]>
  load(id: string): Promise<LoadedPhoto>
  cancel(id: string): void
  release(id: string): void
}

const failure = (key: 'cancelled' | 'noImageRead' | 'noFileRead') => new WordedError(i18n.t(`composer.upload.${key}`))
const wasCancelled = (error: unknown) => errorCode(error) === 'ERR_PHOTO_CANCELLED'

/** Null where this build has no such picker: the system's own is used then. */
export async function pickDeferredLibraryPhotos(
  options: { limit: number; videos: boolean },
  picker: Partial<PhotoPickerModule> | null = findNativeModule<PhotoPickerModule>('ZephynPhotoPicker'),
): Promise<AttachmentUploadCandidate[] | null> {
  // Null means that there is no picker, while an empty list means that the user chose nothing;
  // callers must keep the two apart.
  if (!picker?.pickMedia) return null
  const module = picker as PhotoPickerModule
  try {
    return (await module.pickMedia(options)).map((photo, index) => deferredCandidate(module, photo, index))
  } catch (error) {
    // The user has thought better of it: no reason for a message.
    if (wasCancelled(error)) return []
    throw failure('noImageRead')
  }
}

function deferredCandidate(module: PhotoPickerModule, photo: DeferredPhoto, index: number): AttachmentUploadCandidate {
  const { id, name, width, height, previewUri } = photo
  const isVideo = photo.mediaType === 'video'
  // Shared by `release` and `load`: it keeps the picker from being told twice and makes a later or
  // running load fail as cancelled.
  let isReleased = false
  const release = () => {
    if (isReleased) return
    isReleased = true
    module.release(id)
  }

  async function load(signal: AbortSignal): Promise<LoadedPhoto> {
    // Called before the load, so that nothing is fetched in vain, and again after it, because
    // abort or release may come while it waits.
    const assertWanted = () => {
      if (signal.aborted || isReleased) throw failure('cancelled')
    }
    assertWanted()
    const cancel = () => module.cancel(id)
    signal.addEventListener('abort', cancel, { once: true })
    try {
      const loaded = await module.load(id).catch((error) => {
        throw failure(wasCancelled(error) ? 'cancelled' : isVideo ? 'noFileRead' : 'noImageRead')
      })
      // The file has arrived but nobody will take it, so it is removed before the check below
      // throws.
      if (signal.aborted || isReleased) await removeTemporaryFiles([loaded.uri ?? ''])
      assertWanted()
      return loaded
    } finally {
      // Without this, an abort later in the upload would still cancel an item that has finished
      // loading.
      signal.removeEventListener('abort', cancel)
    }
  }

  async function resolve(signal: AbortSignal): Promise<ResolvedCandidate> {
    const { uri = '', fileName, fileSize = 0, mimeType } = await load(signal)
    if (isVideo) {
      if (!uri) throw failure('noFileRead')
      return { uri, name: fileName?.trim() || name, size: fileSize, ...(mimeType && { mimeType }) }
    }
    try {
      const image = { uri, fileName: fileName || name, fileSize, mimeType, width, height }
      const candidate = buildMobileImageAttachmentCandidate(image, index)
      // A picture in a kept format goes up as loaded; the code below is for those that need
      // conversion.
      if (!('resolve' in candidate)) return candidate
      const { resolve: convert, ...plain } = candidate
      const converted = await convert()
      // The loaded original is no longer needed once a converted file exists. If both share one
      // address, removing it would delete the very file to be uploaded.
      if (converted.uri !== uri) await removeTemporaryFiles([uri])
      return { ...plain, ...converted }
    } catch (error) {
      // The caller never learns this address when building or converting fails, so the file has to
      // be removed here.
      await removeTemporaryFiles([uri])
      throw error
    }
  }

  // A video has no address before it is resolved, as its preview is not the file itself. Size 0
  // likewise holds only until then.
  return {
    kind: isVideo ? 'file' : 'image',
    uri: isVideo ? '' : previewUri,
    name,
    size: 0,
    ...{ width, height, resolve },
    cleanupLocalUris: removeTemporaryFiles,
    onAbandoned: release,
    onConsumed: release,
  }
}
