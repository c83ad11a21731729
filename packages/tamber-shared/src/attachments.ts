/**
 * Packs references to attachments into single strings, a scheme followed by percent-encoded JSON,
 * and reads them back. One family stands for stored objects and has a current and a legacy scheme;
 * the other stands for bytes handed over directly. Both parsers share the check of size and hash
 * and answer null for bad input instead of throwing. The limits beside them are plain constants.
 */
export const ATTACH_OSS_SCHEME = 'zephyn-attach-oss://'
export const LEGACY_ATTACH_OSS_SCHEME = 'zqt-attach-oss://'
export interface AttachmentOssRef {
  ossKey: string
  size: number
  sha256: string
  mimeType: string
  originalName: string
}

/**
 * The size must be above 0, so an empty file has no valid reference. The hash must be 64 lowercase
 * hex digits; uppercase is refused.
 */
export function isValidAttachmentIntegrity({ size, sha256 }: { size: unknown; sha256: unknown }): boolean {
  return (
    Number.isSafeInteger(size) && (size as number) > 0 && typeof sha256 === 'string' && /^[0-9a-f]{64}$/.test(sha256)
  )
}
/**
 * The members are listed one by one so that extra ones on the object do not get into the text.
 */
const build = (scheme: string, { ossKey, size, sha256, mimeType, originalName }: AttachmentOssRef) =>
  scheme + encodeURIComponent(JSON.stringify({ ossKey, size, sha256, mimeType, originalName }))
export const buildAttachmentOssRef = (ref: AttachmentOssRef) => build(ATTACH_OSS_SCHEME, ref)
export const buildLegacyAttachmentOssRef = (ref: AttachmentOssRef) => build(LEGACY_ATTACH_OSS_SCHEME, ref)

export function parseAttachmentOssRef(text: string): AttachmentOssRef | null {
  const scheme = [ATTACH_OSS_SCHEME, LEGACY_ATTACH_OSS_SCHEME].find((known) => text.startsWith(known))
  // The length is tested before anything is decoded, which bounds the work for a huge text.
  if (!scheme || text.length > 16_384) return null
  try {
    // Broken percent codes, bad JSON and a JSON `null` all throw within this block and end as
    // null.
    const ref = JSON.parse(decodeURIComponent(text.slice(scheme.length)))
    const texts = [ref.ossKey, ref.mimeType, ref.originalName].every((value) => typeof value === 'string')
    return texts && ref.ossKey !== '' && isValidAttachmentIntegrity(ref) ? ref : null
  } catch {
    return null
  }
}
export const isAttachmentOssRef = (text: string) => parseAttachmentOssRef(text) !== null

export const MOBILE_MAX_ATTACHMENTS = 20
/**
 * 10 × 1024³ bytes, which is 10 GiB.
 */
export const MOBILE_DOCUMENT_MAX_BYTES = 10_737_418_240
/**
 * 7 × 24 × 3,600 × 1,000 milliseconds, or seven days.
 */
export const UPLOADED_OBJECT_LIFETIME_MS = 604_800_000
/**
 * Fifteen minutes, far shorter than the lifetime of the object above.
 */
export const PRESIGNED_URL_LIFETIME_MS = 900_000
export const VOICE_RECORDING_MAX_BYTES = 67_108_864
export const SHARED_TASK_MEDIA_KEY_PREFIX = 'zephyn/device-link/shared-task/'

/** Bytes that were handed to a computer past the object storage. */
export interface PeerAttachmentRef {
  ticket: string
  size: number
  sha256: string
  mimeType?: string
  originalName?: string
}
const PEER_ATTACH_SCHEME = 'zephyn-peer-attach://'
const PEER_REF_MAX_LENGTH = 16_384
/** The largest object that a reference may stand for. */
export const OSS_ATTACHMENT_MAX_BYTES = 2_147_483_648

/**
 * Looks at the scheme only. A text that passes can still be refused by `parsePeerAttachmentRef`.
 */
export const isPeerAttachmentRef = (value: unknown): value is string =>
  typeof value === 'string' && value.startsWith(PEER_ATTACH_SCHEME)

export function parsePeerAttachmentRef(value: unknown): PeerAttachmentRef | null {
  if (!isPeerAttachmentRef(value) || value.length > PEER_REF_MAX_LENGTH) return null
  try {
    const { ticket, size, sha256, mimeType, originalName } = JSON.parse(
      decodeURIComponent(value.slice(PEER_ATTACH_SCHEME.length)),
    )
    // Both names may be missing, but a wrong one spoils the whole reference. An empty
    // `originalName` passes and is left out of the result.
    const isNamed =
      (mimeType === undefined || /^[\w.+-]+\/[\w.+-]+$/.test(mimeType)) &&
      (originalName === undefined || (typeof originalName === 'string' && originalName.length <= 1_024))
    if (!isNamed || !/^[0-9a-f-]{36}$/.test(ticket) || !isValidAttachmentIntegrity({ size, sha256 })) return null
    // Built anew from the known members, so extra ones in the JSON are dropped and missing ones
    // leave no undefined key.
    return { ticket, size, sha256, ...(mimeType && { mimeType }), ...(originalName && { originalName }) }
  } catch {
    return null
  }
}

export function buildPeerAttachmentRef(ref: PeerAttachmentRef): string {
  const text = PEER_ATTACH_SCHEME + encodeURIComponent(JSON.stringify(ref))
  // Reads its own text back, so a bad member or a text that grew too long in encoding fails here
  // and not at the receiver.
  if (!parsePeerAttachmentRef(text)) throw new Error('INVALID_PEER_ATTACHMENT')
  return text
}
