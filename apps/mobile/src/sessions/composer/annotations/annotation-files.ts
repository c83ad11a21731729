/*
 * Owns the two cache folders of the annotation feature, one for clean sources and one for burnt
 * output. A picture from a data, web, file or blob address is brought into the source folder, and
 * a burnt one is written to the output folder under a fresh name. Deletion goes by the folder
 * prefix alone, so a file made for annotations has to be placed in one of the two to be cleaned
 * up.
 */
import { decodeBase64 } from 'tamber-shared/base64'
import { i18n } from '@/i18n/i18n'
import { extOfMime, imageMimeForUriFallback } from '@/labels/remote-file-names'
import { WordedError } from '@/lib/coded-error'
import { randomUuid } from '@/platform/device/crypto'
import { files } from '@/platform/files/files'
import { httpRequest } from '@/platform/network/http'
import { statMobileAttachmentFileSize } from '../../outbox/attachments/attachment-files'
import { annotationBurnedFileName } from './annotation-burn-in'

/**
 * The closing slash matters for the prefix test: without it, a sibling folder whose name merely
 * begins alike would match.
 */
const SOURCE_FOLDER = 'annotation-sources/'
const OUTPUT_FOLDER = 'annotation-output/'
const inFolder = (folder: string) => files.cacheDirectory + folder

/** Only these may be deleted here: any other file is the user's. */
export const isAnnotationFile = (uri: string): boolean =>
  [SOURCE_FOLDER, OUTPUT_FOLDER].some((folder) => uri.startsWith(inFolder(folder)))

/**
 * Addresses outside the two folders are skipped silently. One failed deletion neither stops the
 * others nor rejects, so callers may leave the promise alone.
 */
export async function removeAnnotationFiles(uris: Iterable<string>): Promise<void> {
  await Promise.allSettled([...new Set(uris)].filter(isAnnotationFile).map((uri) => files.remove(uri)))
}

const newSourceUri = (mimeType: string) => `${inFolder(SOURCE_FOLDER)}src-${randomUuid()}.${extOfMime(mimeType)}`
/**
 * Just the name for the upload; the file on disk keeps its own.
 */
export const directImageName = (mimeType: string) => `image-${randomUuid()}.${extOfMime(mimeType)}`

export interface LocalImage {
  uri: string
  mimeType: string
  size: number
}

/**
 * Unreadable and empty data both end here with a message for the user, before a file is written.
 */
function bytesOf(base64: string): Uint8Array {
  const bytes = decodeBase64(base64)
  if (!bytes?.length) throw new WordedError(i18n.t('composer.upload.noImageRead'))
  return bytes
}

/**
 * Group 1 is the type, group 2 the data, which may contain line breaks because of the `s` flag. An
 * address with further parameters before the base64 mark does not match and is refused further
 * down.
 */
const DATA_IMAGE = /^data:(image\/[a-z\d+.-]+);base64,(.*)$/is

/** Brings a picture from wherever it is shown into a file that stays as it is while it is drawn on. */
export async function resolveAnnotationSource(uri: string, typeHint: string): Promise<LocalImage> {
  const inline = DATA_IMAGE.exec(uri)
  if (inline) {
    const mimeType = (inline[1] as string).toLowerCase()
    return written(newSourceUri(mimeType), mimeType, bytesOf(inline[2] as string))
  }
  // A hint that names no image type is passed over, and the type is taken from the address
  // instead.
  const hint = typeHint.toLowerCase()
  const mimeType = hint.startsWith('image/') ? hint : imageMimeForUriFallback(uri)
  if (/^https?:\/\//i.test(uri)) {
    const response = await httpRequest(uri, {})
    if (!response.ok)
      throw new WordedError(i18n.t('composer.attachments.downloadOriginalFailed', { status: response.status }))
    return written(newSourceUri(mimeType), mimeType, new Uint8Array(await response.arrayBuffer()))
  }
  // What a browser's user has picked stands under an address of the page.
  if (!/^(file:\/\/|blob:)/.test(uri)) throw new WordedError(i18n.t('composer.attachments.imageNotAnnotatable'))
  // Already a kept source, so it is used in place. The unchanged uri tells the caller that no new
  // file was made.
  if (uri.startsWith(inFolder(SOURCE_FOLDER))) return { uri, mimeType, size: await statMobileAttachmentFileSize(uri) }
  const copy = newSourceUri(mimeType)
  // The folder may not exist before the first picture, and the copy needs it.
  await files.makeDirectory(inFolder(SOURCE_FOLDER))
  await files.copy(uri, copy)
  return { uri: copy, mimeType, size: await statMobileAttachmentFileSize(copy) }
}

async function written(uri: string, mimeType: string, bytes: Uint8Array): Promise<LocalImage> {
  await files.writeBytes(uri, bytes)
  return { uri, mimeType, size: bytes.length }
}

/** `isDrawn`: marks were burnt in; else the picture was only brought into a form that can be sent. */
export async function writeBurnedImage(base64: string, mimeType: string, isDrawn: boolean) {
  // One id serves both forms of the name, and the returned name is also the file's name on disk.
  const id = randomUuid()
  const plainName = `image-${id}${mimeType === 'image/jpeg' ? '.jpg' : '.png'}`
  const name = isDrawn ? annotationBurnedFileName(mimeType, id) : plainName
  const { uri, size } = await written(inFolder(OUTPUT_FOLDER) + name, mimeType, bytesOf(base64))
  return { uri, name, size }
}
