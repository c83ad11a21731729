/*
 * Encrypts a source piece by piece and stores the result as one object. The engine opens a session
 * for the recipient's key, the service gives an id and its largest request size, and then header
 * and sealed pieces are gathered and sent in order. Offsets are compared with the service after
 * each request and with the session's encrypted size at the end, before the engine gives the
 * digest. The session is closed in either case, and on failure the object is removed too.
 */
import { abortAfter } from '../../abort.ts'
import { checkedBy } from '../../checked-by.ts'
import { isRecord } from '../../is-record.ts'
import { MAX_MEDIA_BINARY_CHUNK_BYTES, MEDIA_PLAINTEXT_CHUNK_BYTES } from '../../skein.ts'
import { concatBytes } from '../encodings.ts'
import { SEAL_BYTES } from '../media-layout.ts'
import { SkeinError } from '../skein-error.ts'
import { isDigest, isValidSession, type MediaEngine, type MediaOptions, mediaCheck } from './media-checks.ts'
import type { PortableSkeinClient } from './signed-client.ts'

const REMOVAL_MS = 3_000

export interface MediaSource {
  size: number
  /** Exactly the bytes asked for. */
  read(position: number, length: number): Promise<Uint8Array>
}
export interface MediaRecipient {
  id: string
  transportKey: string
}
export interface UploadedMedia {
  id: string
  sha256: string
  headerSha256: string
}

/** Stores a file at the service so that the recipient alone can read it. What fails half-way is removed there. */
export async function uploadNativeMedia(
  client: PortableSkeinClient,
  engine: MediaEngine,
  recipient: MediaRecipient,
  source: MediaSource,
  options: MediaOptions = {},
): Promise<UploadedMedia> {
  const { binding, signal, onProgress } = options
  const { size } = source
  const check = mediaCheck(engine, options)
  const checked = checkedBy(check)
  check()
  const recipientKey = recipient.transportKey
  const session = await engine.command({ op: 'mediaCreateUpload', recipientKey, size, ...(binding && { binding }) })
  let mediaId: string | null = null
  try {
    check()
    if (!isValidSession(session, size)) throw new SkeinError('INVALID_MEDIA_SESSION')
    if (binding !== undefined && session.binding !== binding) throw new SkeinError('SKEIN_NATIVE_UPDATE_REQUIRED')
    const request = { recipient: recipient.id, size: session.encryptedSize, chunkFormat: 'binary-v1' }
    const answer = await client.request('POST', '/media', request, { signal })
    // Noted before the check, so that an upload cancelled during this request still removes the
    // object it created.
    if (isRecord(answer) && typeof answer.id === 'string' && /^[0-9a-f-]{36}$/.test(answer.id)) mediaId = answer.id
    check()
    const chunkBytes = isRecord(answer) ? (answer.chunkBytes as number) : 0
    // A request must have room for one full sealed piece, since pieces aren't split. If it has
    // room for no more than that, the header goes alone in the first request.
    const isServed = Number.isSafeInteger(chunkBytes) && chunkBytes >= MEDIA_PLAINTEXT_CHUNK_BYTES + SEAL_BYTES
    if (!mediaId || !isServed || chunkBytes > MAX_MEDIA_BINARY_CHUNK_BYTES)
      throw new SkeinError('MEDIA_STREAM_UNSUPPORTED')

    const id = mediaId
    let offset = 0
    let pending = [session.header]
    let pendingBytes = session.header.length
    const flush = async () => {
      check()
      const body = concatBytes(pending)
      const stored = await checked(client.putMediaChunk(id, offset, body, signal))
      offset += body.length
      // The service must report the total so far, not the size of this request: after 1000 bytes
      // and then 500, it has to say 1500.
      if (!isRecord(stored) || stored.received !== offset) throw new SkeinError('MEDIA_OFFSET_MISMATCH')
      pending = []
      pendingBytes = 0
    }
    // An empty source skips the loop, and the header alone is sent.
    for (let position = 0; position < size; position += MEDIA_PLAINTEXT_CHUNK_BYTES) {
      check()
      const length = Math.min(MEDIA_PLAINTEXT_CHUNK_BYTES, size - position)
      const plain = await checked(source.read(position, length))
      // A source that became shorter since its size was taken shows here.
      if (plain.length !== length) throw new SkeinError('MEDIA_SOURCE_CHANGED')
      const sealed = await checked(engine.command({ op: 'mediaEncrypt', id: session.id, data: plain }))
      if (sealed.length !== length + SEAL_BYTES) throw new SkeinError('INVALID_MEDIA_CHUNK')
      // Sent before the new piece is added, so a request doesn't grow beyond `chunkBytes`.
      if (pendingBytes + sealed.length > chunkBytes) await flush()
      pending.push(sealed)
      pendingBytes += sealed.length
      // Counts plain bytes that are encrypted; some of them may still be waiting to be sent.
      onProgress?.(position + length, size)
    }
    if (pendingBytes > 0) await flush()
    if (offset !== session.encryptedSize) throw new SkeinError('MEDIA_SIZE_MISMATCH')
    const { sha256 } = await checked(engine.command({ op: 'mediaFinish', id: session.id }))
    if (!isDigest(sha256)) throw new SkeinError('INVALID_MEDIA_HASH')
    return { id, sha256, headerSha256: session.headerSha256 }
  } catch (error) {
    if (mediaId) await removeQuietly(client, mediaId)
    throw error
  } finally {
    await engine.command({ op: 'mediaClose', id: session.id }).catch(() => undefined)
  }
}

async function removeQuietly(client: PortableSkeinClient, id: string): Promise<void> {
  const { signal, done } = abortAfter(REMOVAL_MS)
  // Has a time limit of its own, because the upload's signal may already be aborted and would stop
  // the removal too. A failure is swallowed so that the caller gets the error that ended the
  // upload.
  await client.request('DELETE', `/media/${id}`, undefined, { signal }).catch(() => undefined)
  done()
}
