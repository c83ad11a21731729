/*
 * Turns picked files and pasted pictures into upload candidates, with names, types and sizes
 * filled in where the source lacks them. Pictures take the image path, which may add a later
 * conversion; other files go up as they are. Each candidate carries the removal of its temporary
 * files.
 */
import { i18n } from '@/i18n/i18n'
import { imageMimeForUriFallback } from '@/labels/remote-file-names'
import { WordedError } from '@/lib/coded-error'
import type { PickedFile } from '@/platform/files/pickers-types'
import {
  buildMobileImageAttachmentCandidate,
  buildPastedImageFileName,
  classifyPastedImageUri,
  fileNameOfUri,
  mimeTypeForPastedImageExt,
  resolvePastedImageAsset,
} from './image-attachments'
import { removeTemporaryFiles } from './temporary-files'
import type { AttachmentUploadCandidate } from './uploads/upload-candidate'

/**
 * A stated type wins over the one guessed from name or address. SVG stated as such goes up as a
 * plain file, without conversion to JPEG.
 */
const isImage = ({ mimeType, name, uri }: PickedFile) =>
  (mimeType || imageMimeForUriFallback(name ?? uri)).startsWith('image/') && mimeType !== 'image/svg+xml'

/** A blob's address ends in a number, not in a name. */
const ownNameOf = (uri: string) => (uri.startsWith('blob:') ? '' : fileNameOfUri(uri))

/** `index` counts from 0 within its pick and names what has no name of its own. */
export function pickedFileCandidate(file: PickedFile, index: number): AttachmentUploadCandidate {
  const { mimeType, width, height } = file
  const cleanupLocalUris = removeTemporaryFiles
  if (isImage(file)) {
    const image = { uri: file.uri, mimeType, fileName: file.name, fileSize: file.size, width, height }
    return { kind: 'image', ...buildMobileImageAttachmentCandidate(image, index), cleanupLocalUris }
  }
  const uri = file.uri.trim()
  // Only videos get an invented name, `video-1` for index 0; another file without a name is
  // refused below.
  const fallback = mimeType?.startsWith('video/') ? `video-${index + 1}` : ''
  const name = file.name || ownNameOf(uri) || fallback
  if (!uri || !name) throw new WordedError(i18n.t('composer.upload.noFileRead'))
  // A missing or non-finite size becomes 0, and so does a negative one.
  const size = Number.isFinite(file.size) ? Math.max(0, file.size as number) : 0
  return { kind: 'file', uri, name, size, ...(mimeType && { mimeType }), cleanupLocalUris }
}

/**
 * Name and type already describe the result: a HEIC picture at index 1 is `pasted-image-2.jpg`
 * from the start, though its address is still the original's.
 */
export function pastedImageCandidate(uri: string, index: number): AttachmentUploadCandidate {
  const { ext, needsJpegConversion } = classifyPastedImageUri(uri)
  const resolve = async () => {
    const { uri: converted, fileName, mimeType } = await resolvePastedImageAsset(uri, index)
    return { uri: converted, name: fileName, mimeType }
  }
  // Spreading `false` adds nothing, so `resolve` exists only on a picture that needs conversion.
  return {
    kind: 'image',
    uri,
    name: buildPastedImageFileName(index, ext),
    mimeType: mimeTypeForPastedImageExt(ext),
    size: 0,
    ...(needsJpegConversion && { resolve }),
    cleanupLocalUris: removeTemporaryFiles,
  }
}
