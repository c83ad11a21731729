/*
 * Builds the one attachment record that the upload, preview and history code share, either from a
 * finished upload or from a path on the computer. Both builders answer null when the input cannot
 * make a usable record, whereas the two size assertions throw an AttachmentTooLargeError with a
 * translated text. The image and file refs at the end are cut from the same records by category.
 * Nothing here changes the records or arrays that it is given.
 */
import {
  buildLegacyAttachmentOssRef,
  MOBILE_DOCUMENT_MAX_BYTES,
  MOBILE_MAX_ATTACHMENTS,
  OSS_ATTACHMENT_MAX_BYTES,
  parsePeerAttachmentRef,
} from 'tamber-shared/attachments'
import type { OpenRecord } from 'tamber-shared/records'
import { basenameRemotePath } from 'tamber-shared/remote-path'
import { i18n } from '@/i18n/i18n'
import { extractRemoteFileExt } from '@/labels/remote-file-names'
import { WordedError } from '@/lib/coded-error'
import type { AnnotationRegion } from '../../composer/annotations/annotation-regions'
import { type AttachmentCategory, categorizeMobileAttachment, mimeTypeForMobileAttachment } from './attachment-kinds'

/** A file or photo that travels with a message. Two records with one id are the same attachment. */
export interface MobileAttachment extends OpenRecord {
  id: string
  name: string
  /** Where the computer finds the bytes: a reference, or a path of its own. */
  path: string
  /**
   * With its dot, such as `.png`.
   */
  ext: string
  /** 0 when nobody knows. */
  size: number
  sha256?: string
  category: AttachmentCategory
  mimeType: string
  /**
   * For an uploaded image the same reference as `path`; other categories get none from the
   * builders here.
   */
  url?: string
  originalName?: string
  annotated?: boolean
  annotationRegions?: AnnotationRegion[]
}

export interface UploadedAttachmentInput {
  id?: string
  name: string
  size: number
  mimeType?: string
  sha256?: string
  ossKey?: string
  /**
   * When given, it becomes the path and `ossKey` is not used for it.
   */
  peerRef?: string
}

/** Null for an upload that the computer could not fetch by what is known of it. */
export function buildMobileUploadedAttachment(upload: UploadedAttachmentInput): MobileAttachment | null {
  const { size, sha256 = '', ossKey = '', peerRef } = upload
  const peer = peerRef === undefined ? null : parsePeerAttachmentRef(peerRef)
  const originalName = basenameRemotePath(upload.name).trim()
  // With a peer reference its parsing alone decides here, and the storage limit does not count.
  // Without one there must be a key that is not blank and a size within that limit.
  if (peerRef === undefined ? ossKey.trim() === '' || size > OSS_ATTACHMENT_MAX_BYTES : !peer) return null
  // NaN, fractions, 0 and negative sizes end here, so a built upload has a real byte count. A
  // remote file may keep 0.
  if (!Number.isSafeInteger(size) || size <= 0 || originalName === '') return null
  const ext = extractRemoteFileExt(originalName)
  const category = categorizeMobileAttachment(originalName)
  // `||` and not `??`, so that a blank type also falls back to the one derived from the extension.
  const mimeType = upload.mimeType?.trim() || mimeTypeForMobileAttachment(ext, category)
  const path = peerRef ?? buildLegacyAttachmentOssRef({ ossKey, mimeType, originalName, size, sha256 })
  return {
    id: upload.id ?? `mobile-upload:${ossKey || peer?.ticket}`,
    name: originalName,
    path,
    ext,
    size,
    ...(sha256 && { sha256 }),
    category,
    mimeType,
    ...(category === 'image' && { url: path }),
    originalName,
  }
}

/** A file that lies on the computer already. */
export function buildMobileRemoteFileAttachment(
  remotePath: string,
  { id, size = 0 }: { id?: string; size?: number } = {},
): MobileAttachment | null {
  const path = remotePath.trim()
  const name = basenameRemotePath(path)
  if (!name) return null
  const ext = extractRemoteFileExt(name)
  const category = categorizeMobileAttachment(name)
  const mimeType = mimeTypeForMobileAttachment(ext, category)
  // The default id comes from the trimmed path, so picking one file twice gives one id and the
  // merge below skips the second.
  return { id: id ?? `mobile-remote-file:${path}`, name, path, ext, size, category, mimeType }
}

/**
 * Steps are powers of 1,024 with one decimal: 1,536 gives `1.5 KB` and 1,048,576 gives `1.0 MB`.
 */
function sizeText(size: number): string {
  if (!Number.isFinite(size)) return '0 B'
  if (size < 1_024) return `${size} B`
  return size < 1_048_576 ? `${(size / 1_024).toFixed(1)} KB` : `${(size / 1_048_576).toFixed(1)} MB`
}
export const attachmentDisplayLabel = ({ name, size }: { name: string; size: number }): string =>
  size > 0 ? `${name} · ${sizeText(size)}` : name
export const pendingUploadDisplayLabel = attachmentDisplayLabel

/** The current ones stay, whatever their number; of the new ones as many as fit. */
export function mergeAttachmentsWithinLimit(
  current: readonly MobileAttachment[],
  added: readonly MobileAttachment[],
): { merged: MobileAttachment[]; dropped: MobileAttachment[] } {
  // A copy, because the caller's list is readonly and must stay as it was.
  const merged = [...current]
  const dropped: MobileAttachment[] = []
  for (const attachment of added) {
    // Checked against the growing list, so a repeat of a current or a just added record lands in
    // neither result.
    if (merged.some(({ id }) => id === attachment.id)) continue
    // With room for two and three new records, the first two are merged and the third is dropped,
    // in the order given.
    const kept = merged.length < MOBILE_MAX_ATTACHMENTS ? merged : dropped
    kept.push(attachment)
  }
  return { merged, dropped }
}

/** No other attempt can help. */
export class AttachmentTooLargeError extends WordedError {}
const tooLarge = (limit: number) =>
  new AttachmentTooLargeError(i18n.t('composer.upload.tooLarge', { limit: sizeText(limit) }))

export function assertMobileDocumentSize(size: number): void {
  if (size > MOBILE_DOCUMENT_MAX_BYTES) throw tooLarge(MOBILE_DOCUMENT_MAX_BYTES)
}
/**
 * The limit itself still fits; one byte more does not.
 */
export const isWithinMobileOssAttachmentLimit = (size: number): boolean => size <= OSS_ATTACHMENT_MAX_BYTES
export function assertMobileOssAttachmentSize(size: number): void {
  if (!isWithinMobileOssAttachmentLimit(size)) throw tooLarge(OSS_ATTACHMENT_MAX_BYTES)
}

/** What the history keeps of the attachments, in the form in which it reads them back. */
export const buildAttachmentPersistImageRefs = (attachments: readonly MobileAttachment[]): OpenRecord[] =>
  attachments
    .filter(({ category }) => category === 'image')
    .map(({ url, path, mimeType, originalName, name, sha256, base64 }) => ({
      ...(typeof base64 === 'string' ? { base64 } : { url: url ?? path }),
      mimeType,
      originalName: originalName ?? name,
      ...(sha256 && { sha256 }),
    }))
/**
 * The exact complement of the image filter above, so an attachment is kept in one of the two lists
 * and never in both.
 */
export const buildAttachmentPersistFileRefs = (attachments: readonly MobileAttachment[]): OpenRecord[] =>
  attachments
    .filter(({ category }) => category !== 'image')
    .map(({ path, name, mimeType }) => ({ path, name, mimeType }))
