/*
 * Makes a picked image smaller before its upload. A plan is chosen from type, size and sides; it
 * is then carried out, and the result is used if it is really smaller. No plan, an error or a
 * useless result all lead back to the original, so preparing an image does not make its upload
 * fail.
 */
import { manipulateImage } from '@/platform/files/image-manipulator'
import type { ImageChange } from '@/platform/files/image-manipulator-types'
import { statMobileAttachmentFileSize } from './attachment-files'

export const MOBILE_IMAGE_UPLOAD_MAX_LONG_EDGE = 2048
export const MOBILE_IMAGE_UPLOAD_JPEG_QUALITY = 0.8
/**
 * 400 KB. Up to here an image that needs no resize is not encoded again.
 */
export const MOBILE_IMAGE_UPLOAD_SKIP_BYTES = 409_600
/**
 * 30 MB. Larger images are not touched at all.
 */
export const MOBILE_IMAGE_PREPROCESS_MAX_BYTES = 31_457_280

export interface ImageUpload {
  uri: string
  name: string
  mimeType?: string
  size: number
  width?: number
  height?: number
}
export type MobileImageUploadPlan = ImageChange

/**
 * Unknown or senseless sides become 0, which the resize below takes as short enough.
 */
export const imageSide = (value: number | undefined): number =>
  value !== undefined && Number.isFinite(value) && value > 0 ? Math.round(value) : 0

/** The change that brings the long edge down, or null when it is short enough. */
export const longEdgeResize = (width: number, height: number): ImageChange['resize'] => {
  if (Math.max(width, height) <= MOBILE_IMAGE_UPLOAD_MAX_LONG_EDGE) return null
  // Names just the longer side: 4000 × 3000 gives a width of 2048, 3000 × 4000 a height of 2048.
  return width >= height ? { width: MOBILE_IMAGE_UPLOAD_MAX_LONG_EDGE } : { height: MOBILE_IMAGE_UPLOAD_MAX_LONG_EDGE }
}

export function planMobileImageUploadPreprocess(
  image: Omit<ImageUpload, 'uri' | 'name'>,
): MobileImageUploadPlan | null {
  const type = image.mimeType?.trim().toLowerCase() ?? ''
  if (type === 'image/gif' || image.size > MOBILE_IMAGE_PREPROCESS_MAX_BYTES) return null
  const resize = longEdgeResize(imageSide(image.width), imageSide(image.height))
  // These two are changed only to be resized, and both come out as PNG.
  if (type === 'image/png' || type === 'image/webp') return resize && { resize, format: 'png', compress: 1 }
  if (!resize && image.size <= MOBILE_IMAGE_UPLOAD_SKIP_BYTES) return null
  return { resize, format: 'jpeg', compress: MOBILE_IMAGE_UPLOAD_JPEG_QUALITY }
}

export function renameForMobileImagePreprocess(name: string, format: ImageChange['format']): string {
  const dot = name.lastIndexOf('.')
  // `IMG_1.HEIC` becomes `IMG_1.jpg`. A dot in first place starts no extension, so `.heic` becomes
  // `.heic.jpg`.
  return `${dot > 0 ? name.slice(0, dot) : name}.${format === 'png' ? 'png' : 'jpg'}`
}

/** Photos of a phone are larger than any agent looks at. What does not get smaller goes out as it is. */
export async function preprocessMobileImageForUpload(
  image: ImageUpload,
  deps: {
    run?: (uri: string, plan: MobileImageUploadPlan) => Promise<{ uri: string }>
    statSize?: (uri: string) => Promise<number>
  } = {},
): Promise<Pick<ImageUpload, 'uri' | 'name' | 'mimeType' | 'size'>> {
  const { uri, name, mimeType, size } = image
  const original = { uri, name, mimeType, size }
  const plan = planMobileImageUploadPreprocess(image)
  if (!plan) return original
  try {
    const changed = await (deps.run ?? manipulateImage)(uri, plan)
    const newSize = await (deps.statSize ?? statMobileAttachmentFileSize)(changed.uri)
    // With an original size of 0, meaning unknown, any real new size is accepted.
    if (!Number.isFinite(newSize) || newSize <= 0 || (size > 0 && newSize >= size)) return original
    return {
      uri: changed.uri,
      name: renameForMobileImagePreprocess(name, plan.format),
      mimeType: `image/${plan.format}`,
      size: newSize,
    }
  } catch {
    return original
  }
}
