/*
 * Works out name, MIME type and size for picked and pasted pictures, and decides from type and
 * extension which must become JPEG first. A picked picture's conversion waits in `resolve`, whose
 * result replaces the provisional fields; a pasted one is converted while its asset is resolved.
 * The converter is a parameter, so these rules also run without the native one.
 */
import { i18n } from '@/i18n/i18n'
import { extractRemoteFileExt } from '@/labels/remote-file-names'
import { WordedError } from '@/lib/coded-error'
import { manipulateImage } from '@/platform/files/image-manipulator'

/** Begins the names of the files that the composer writes for pasted pictures. */
export const COMPOSER_PASTED_IMAGE_FILE_PREFIX = 'zephyn-composer-paste-'
const KEPT = ['jpeg', 'jpg', 'png', 'gif', 'webp']
const HEIC_TYPES = ['image/heic', 'image/heif', 'image/heic-sequence', 'image/heif-sequence']
const JPEG_QUALITY = 0.9

type ConvertToJpeg = (uri: string) => Promise<string>
interface ConversionOptions {
  convertToJpeg?: ConvertToJpeg
}

export const fileNameOfUri = (uri: string) => (uri.split(/[?#]/, 1)[0] as string).split('/').at(-1) ?? ''
const extensionOf = (name: string) => extractRemoteFileExt(name).slice(1)
/**
 * Only the last extension goes, and only with a character before its dot: `x.heic` becomes
 * `x.jpg`, but `.heic` becomes `.heic.jpg`.
 */
export const withJpegName = (name: string) => `${name.replace(/(.)\.[^.]*$/, '$1')}.jpg`

export const isComposerPastedImageUri = (uri: string): boolean =>
  fileNameOfUri(uri).startsWith(COMPOSER_PASTED_IMAGE_FILE_PREFIX)

export function classifyPastedImageUri(uri: string): { ext: string; needsJpegConversion: boolean } {
  const ext = extensionOf(fileNameOfUri(uri))
  return KEPT.includes(ext) ? { ext, needsJpegConversion: false } : { ext: 'jpg', needsJpegConversion: true }
}

export const buildPastedImageFileName = (index: number, ext: string): string => `pasted-image-${index + 1}.${ext}`

export const mimeTypeForPastedImageExt = (ext: string): string =>
  ['png', 'gif', 'webp'].includes(ext) ? `image/${ext}` : 'image/jpeg'

export const convertMobileImageToJpegNative: ConvertToJpeg = async (uri) =>
  (await manipulateImage(uri, { resize: null, format: 'jpeg', compress: JPEG_QUALITY })).uri

export async function resolvePastedImageAsset(
  uri: string,
  index: number,
  { convertToJpeg = convertMobileImageToJpegNative }: ConversionOptions = {},
): Promise<{ uri: string; fileName: string; mimeType: string }> {
  const { ext, needsJpegConversion: converts } = classifyPastedImageUri(uri)
  return {
    uri: converts ? await convertToJpeg(uri) : uri,
    fileName: buildPastedImageFileName(index, ext),
    mimeType: mimeTypeForPastedImageExt(ext),
  }
}

/**
 * Either sign is enough: a HEIC type converts even a file called `a.jpg`, and so does an extension
 * outside the kept list, whatever the type says.
 */
export const needsJpegConversion = (fileName: string, mimeType?: string): boolean =>
  HEIC_TYPES.includes(mimeType?.trim().toLowerCase() ?? '') || !KEPT.includes(extensionOf(fileName))

export interface PickedImage {
  uri: string
  mimeType?: string | null
  fileName?: string | null
  fileSize?: number | null
  width?: number
  height?: number
}

/** A picture as the upload takes it; one in a phone's own format is converted once its upload starts. */
export function buildMobileImageAttachmentCandidate(
  image: PickedImage,
  index: number,
  { convertToJpeg = convertMobileImageToJpegNative }: ConversionOptions = {},
) {
  const uri = image.uri.trim()
  if (!uri) throw new WordedError(i18n.t('composer.upload.noImageRead'))
  const stated = image.mimeType?.trim().toLowerCase() ?? ''
  const ownName = fileNameOfUri(uri)
  const mimeType = stated.startsWith('image/') ? stated : mimeTypeForPastedImageExt(extensionOf(ownName))
  // A name without an extension is passed over, even the stated one, because the check for
  // conversion reads the extension.
  const given = [image.fileName?.trim() ?? '', ownName].find((name) => extensionOf(name) !== '')
  const plainType = ['image/png', 'image/gif', 'image/webp'].includes(mimeType) ? mimeType.slice(6) : 'jpg'
  const name = given ?? `mobile-image-${index + 1}.${plainType}`
  const size = Number(image.fileSize)
  const { width, height } = image
  // Size 0 stands for unknown: a missing, negative or non-numeric size ends up there.
  const candidate = { uri, name, mimeType, size: Number.isFinite(size) && size > 0 ? size : 0, width, height }
  if (!needsJpegConversion(name, mimeType)) return candidate
  // The size is reset because the original's byte count does not hold for the converted file.
  const resolve = async () => ({
    uri: await convertToJpeg(uri),
    name: withJpegName(name),
    mimeType: 'image/jpeg',
    size: 0,
  })
  return { ...candidate, resolve }
}

export function assertMobileImageSize(size: number): void {
  if (!(Number.isFinite(size) && size > 0)) throw new WordedError(i18n.t('composer.upload.emptyImage'))
}
