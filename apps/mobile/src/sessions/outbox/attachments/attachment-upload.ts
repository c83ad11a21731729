/*
 * Sends the bytes of an attachment by the first way that accepts them and returns the record by
 * which the computer fetches them. Encrypted media comes first, then for files a direct transfer
 * to the computer, and last a presigned put to the object storage. An empty answer passes on to
 * the next way, while an error ends the upload. Files are read from a snapshot that is cleaned up
 * at the end, and sent images leave a thumbnail on the phone. A body in memory has neither the
 * direct way nor a thumbnail.
 */
import { getMobileAuthOwner, isMobileAuthOwnerCurrent } from '@/auth/auth-owner'
import { canMobilePeerUpload, tryMobilePeerUpload } from '@/device-link/media/peer-hooks'
import { i18n } from '@/i18n/i18n'
import { CodedError, WordedError } from '@/lib/coded-error'
import type { uploadFileNative } from '@/platform/files/file-upload'
import { canUploadEncryptedMobileMedia, tryUploadEncryptedMobileMedia } from '@/skein/encrypted-media'
import {
  type AttachmentBody,
  type AttachmentFileSnapshot,
  isSliceableBody,
  type ReadChunk,
  readBodyRange,
  readFileChunk,
  sha256MobileAttachmentBody,
  sha256MobileAttachmentFile,
  snapshotMobileAttachmentFile,
} from './attachment-files'
import { effectiveUploadMimeType } from './attachment-kinds'
import {
  deleteMobileAttachmentUpload,
  type MediaRequest,
  presignMobileAttachmentUpload,
  type UploadDescription,
} from './attachment-objects'
import { putMobileAttachmentUpload, putMobileAttachmentUploadFromFile } from './attachment-put'
import {
  assertMobileDocumentSize,
  assertMobileOssAttachmentSize,
  buildMobileUploadedAttachment,
  isWithinMobileOssAttachmentLimit,
  type MobileAttachment,
  type UploadedAttachmentInput,
} from './attachment-record'
import { registerSentAttachmentThumb } from './sent-attachment-thumbs'

export interface AttachmentUploadDeps {
  request?: MediaRequest
  uploadFileNative?: typeof uploadFileNative
  /**
   * Comes before `readChunk` when both are given.
   */
  snapshot?: typeof snapshotMobileAttachmentFile
  /** With it the file itself is read, and no copy is made. */
  readChunk?: ReadChunk
  keepThumb?: typeof registerSentAttachmentThumb
}

export interface BodyUploadOptions {
  token: string
  /** The computer that gets the message. */
  deviceId?: string
  sharedTaskId?: string
  id?: string
  deps?: AttachmentUploadDeps
}
export interface FileUploadOptions extends BodyUploadOptions {
  signal?: AbortSignal
  /** False once nobody wants the upload any more. */
  isActive?: () => boolean
}

/**
 * The builder's null, for example for a size of 0, becomes an error with a text for the user, so
 * that callers get a record or a rejection.
 */
function recordOf(upload: UploadedAttachmentInput): MobileAttachment {
  const attachment = buildMobileUploadedAttachment(upload)
  if (!attachment) throw new WordedError(i18n.t('composer.upload.noFileRead'))
  return attachment
}

/** Brings a file to where its computer can fetch it: the computer itself if it is within reach, else the object storage. */
export async function uploadMobileAttachmentFromFile(
  description: UploadDescription,
  path: string,
  options: FileUploadOptions,
): Promise<MobileAttachment> {
  const { deviceId, sharedTaskId, signal, deps = {} } = options
  const { size } = description
  // Taken before the first await, so that a change of account during the upload can be noticed.
  const owner = getMobileAuthOwner()
  // Asked anew at each use, not once. A missing `isActive` option counts as active; only an
  // explicit false stops.
  const isActive = () =>
    owner.accountKey !== '' && isMobileAuthOwnerCurrent(owner) && !signal?.aborted && options.isActive?.() !== false
  assertMobileDocumentSize(size)
  // Uploads for a shared task do not take the direct way, even when a computer is named.
  const peer = deviceId && !sharedTaskId ? deviceId : null
  // Over the storage limit another way must be open, or the file is refused here, before a copy of
  // it is made.
  if (!isWithinMobileOssAttachmentLimit(size) && !(deviceId && canUploadEncryptedMobileMedia(deviceId))) {
    if (!peer || !(await canMobilePeerUpload(peer, size))) assertMobileOssAttachmentSize(size)
  }

  const source = await sourceOf(path, size, deps)
  try {
    // The description was made earlier and the file may have changed since. The size goes into the
    // record and bounds the hashing, so both must agree.
    if (source.size !== size) throw new Error(`Attachment size changed: expected ${size}, actual ${source.size}`)
    const attachment = await sendSource(description, source, { ...options, peer, isActive })
    if (attachment.category === 'image' && isActive()) {
      const keep = deps.keepThumb ?? registerSentAttachmentThumb
      // Must run before the cleanup below, since it copies from the source. A failure is
      // swallowed: the attachment has been sent already.
      await keep(attachment.url ?? attachment.path, source.uri, isActive).catch(() => undefined)
    }
    return attachment
  } finally {
    // A failed cleanup must not replace the result, or hide the error that is on its way out.
    await source.cleanup().catch(() => undefined)
  }
}

async function sourceOf(path: string, size: number, deps: AttachmentUploadDeps): Promise<AttachmentFileSnapshot> {
  if (deps.snapshot) return deps.snapshot(path)
  // Without a copy the given size is taken over as it is, so the comparison in the caller holds by
  // itself.
  return deps.readChunk ? { uri: path, size, cleanup: async () => undefined } : snapshotMobileAttachmentFile(path)
}

async function sendSource(
  description: UploadDescription,
  { uri }: AttachmentFileSnapshot,
  options: FileUploadOptions & { peer: string | null; isActive: () => boolean },
): Promise<MobileAttachment> {
  const { id, token, deviceId, sharedTaskId, signal, deps = {}, peer, isActive } = options
  const { name, size } = description
  const readChunk = deps.readChunk ?? readFileChunk
  const mimeType = effectiveUploadMimeType(description.mimeType)

  const encrypted = await tryUploadEncryptedMobileMedia({
    deviceId: deviceId ?? '',
    size,
    contentType: mimeType,
    signal,
    // Lets the encrypted upload stop between its steps once the account has changed or nobody
    // wants the file.
    assertCurrent: () => {
      if (!isActive()) throw new CodedError('SKEIN_OWNER_CHANGED')
    },
    read: (position, length) => readChunk(uri, position, length),
  })
  // The digest comes with the answer, so the file need not be hashed again.
  if (encrypted) return recordOf({ ...description, id, ossKey: encrypted.key, sha256: encrypted.sha256 })

  // Read once here for both remaining ways: the direct transfer sends it along, and the record
  // keeps it.
  const sha256 = await sha256MobileAttachmentFile(uri, size, { readChunk, signal })
  if (peer) {
    const peerRef = await tryMobilePeerUpload(peer, uri, { size, sha256, mimeType, originalName: name }, signal)
    if (peerRef) return recordOf({ ...description, id, sha256, peerRef })
    // A file over the storage limit may have come this far because the computer seemed within
    // reach. As the direct way gave nothing, the limit applies after all.
    assertMobileOssAttachmentSize(size)
  }
  const { putUrl, key } = await presignMobileAttachmentUpload(description, {
    token,
    sharedTaskId,
    request: deps.request,
  })
  // Swallows its own failure, so that it can run unobserved and never hides the error of the put.
  const remove = () => deleteMobileAttachmentUpload(key, { token, request: deps.request }).catch(() => undefined)
  try {
    await putMobileAttachmentUploadFromFile(putUrl, uri, description.mimeType, {
      signal,
      // An attempt that was given up can still store its object, later than the delete below. This
      // removes it then.
      onLateSuccess: () => void remove(),
      uploadFileNative: deps.uploadFileNative,
    })
  } catch (error) {
    // Awaited, so the delete has been tried before the caller learns of the failure and perhaps
    // starts again.
    await remove()
    throw error
  }
  return recordOf({ ...description, id, ossKey: key, sha256 })
}

export async function uploadMobileAttachment(
  description: UploadDescription,
  body: AttachmentBody,
  { id, token, deviceId, sharedTaskId, deps = {} }: BodyUploadOptions,
): Promise<MobileAttachment> {
  const { size, mimeType } = description
  assertMobileDocumentSize(size)
  const encrypted = await tryUploadEncryptedMobileMedia({
    deviceId: deviceId ?? '',
    size,
    contentType: effectiveUploadMimeType(mimeType),
    async read(position, length) {
      // The encrypted way reads by ranges, which a body that cannot be sliced does not allow. The
      // error arises at the first read, not before the attempt.
      if (!isSliceableBody(body)) throw new CodedError('SKEIN_NATIVE_FILE_SOURCE_REQUIRED')
      return readBodyRange(body, position, length)
    },
  })
  if (encrypted) return recordOf({ ...description, id, ossKey: encrypted.key, sha256: encrypted.sha256 })
  // Checked after the encrypted attempt, because an upload that succeeds there is not held to the
  // storage limit.
  assertMobileOssAttachmentSize(size)
  const sha256 = await sha256MobileAttachmentBody(body, size)
  const { putUrl, key } = await presignMobileAttachmentUpload(description, {
    token,
    sharedTaskId,
    request: deps.request,
  })
  await putMobileAttachmentUpload(putUrl, body, mimeType)
  return recordOf({ ...description, id, ossKey: key, sha256 })
}
