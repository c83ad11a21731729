/*
 * Measures, copies and hashes attachments for upload. Files and in-memory bodies share one hashing
 * loop and differ only in the function that reads a range. The caller states the size beforehand,
 * and the hash covers exactly that many bytes. A snapshot belongs to whoever asked for it, who
 * must also clean it up.
 */
import { bytesToHex } from '@noble/hashes/utils.js'
import { i18n } from '@/i18n/i18n'
import { WordedError } from '@/lib/coded-error'
import { randomUuid, sha256 } from '@/platform/device/crypto'
import { files } from '@/platform/files/files'

/** 0 when there is no such file. */
export const statMobileAttachmentFileSize = async (path: string): Promise<number> =>
  (await files.info(path).catch(() => null))?.size ?? 0

export interface AttachmentFileSnapshot {
  uri: string
  size: number
  /**
   * Removes the copy. After a successful snapshot nothing here calls it, so the caller has to,
   * whether the upload succeeds or not.
   */
  cleanup: () => Promise<void>
}

/** A copy that nobody can change while it is uploaded. */
export async function snapshotMobileAttachmentFile(path: string): Promise<AttachmentFileSnapshot> {
  if (!files.cacheDirectory) throw new WordedError(i18n.t('composer.upload.snapshotFailedNoCacheDir'))
  // The random part keeps two snapshots taken in the same millisecond apart.
  const uri = `${files.cacheDirectory}device-link-upload-${Date.now()}-${randomUuid()}`
  const cleanup = () => files.remove(uri)
  await files.copy(path, uri)
  const copy = await files.info(uri).catch(() => null)
  if (copy) return { uri, size: copy.size, cleanup }
  // A failing removal is swallowed so that the worded error below still reaches the caller.
  await cleanup().catch(() => undefined)
  throw new WordedError(i18n.t('composer.upload.snapshotFailed'))
}

export type ReadChunk = (path: string, position: number, length: number) => Promise<Uint8Array>
export const readFileChunk: ReadChunk = (path, offset, length) => files.readBytes(path, { offset, length })

const CHUNK_BYTES = 1_048_576

async function digest(
  size: number,
  read: (position: number, length: number) => Promise<Uint8Array>,
  signal?: AbortSignal,
): Promise<string> {
  // Zero is refused as well, which also stops the 0 that stands for a missing file.
  if (!Number.isSafeInteger(size) || size <= 0) throw new WordedError(i18n.t('composer.upload.invalidSize'))
  const hash = sha256.create()
  for (let position = 0; position < size; position += CHUNK_BYTES) {
    if (signal?.aborted) throw new WordedError(i18n.t('composer.upload.cancelled'))
    // The last piece is shorter: 2,500,000 bytes are read as two pieces of 1,048,576 and one of
    // 402,848.
    const expected = Math.min(CHUNK_BYTES, size - position)
    const bytes = await read(position, expected)
    // A file that has shrunk since it was measured shows up here as a short read, instead of
    // giving a hash for the wrong length.
    if (bytes.length !== expected)
      throw new WordedError(i18n.t('composer.upload.incompleteRead', { expected, actual: bytes.length }))
    hash.update(bytes)
  }
  return bytesToHex(hash.digest())
}

export async function sha256MobileAttachmentFile(
  path: string,
  size: number,
  { readChunk = readFileChunk, signal }: { readChunk?: ReadChunk; signal?: AbortSignal } = {},
): Promise<string> {
  return digest(size, (position, length) => readChunk(path, position, length), signal)
}

export type AttachmentBody = Blob | ArrayBuffer | ArrayBufferView | string

export const isSliceableBody = (body: AttachmentBody): body is Exclude<AttachmentBody, string> =>
  body instanceof Blob || body instanceof ArrayBuffer || ArrayBuffer.isView(body)

export async function readBodyRange(
  body: Exclude<AttachmentBody, string>,
  position: number,
  length: number,
): Promise<Uint8Array> {
  if (body instanceof Blob) return new Uint8Array(await body.slice(position, position + length).arrayBuffer())
  // A view may cover just a part of its buffer, so its offset must be carried over: position 5 in
  // a view that starts at byte 10 is byte 15 of the buffer. `subarray` then shares the memory and
  // copies nothing.
  const bytes =
    body instanceof ArrayBuffer ? new Uint8Array(body) : new Uint8Array(body.buffer, body.byteOffset, body.byteLength)
  return bytes.subarray(position, position + length)
}

export async function sha256MobileAttachmentBody(
  body: AttachmentBody,
  size: number,
  signal?: AbortSignal,
): Promise<string> {
  // Text is hashed as UTF-8, so `size` counts bytes and not characters: 'é' counts as 2.
  const source = typeof body === 'string' ? new TextEncoder().encode(body) : body
  if (!isSliceableBody(source)) throw new WordedError(i18n.t('composer.upload.integrityUnavailable'))
  const actual = source instanceof Blob ? source.size : source.byteLength
  // A size that is no positive integer skips this comparison and is refused by `digest`.
  if (Number.isSafeInteger(size) && size > 0 && actual !== size)
    throw new WordedError(i18n.t('composer.upload.sizeChanged', { expected: size, actual }))
  return digest(size, (position, length) => readBodyRange(source, position, length), signal)
}
