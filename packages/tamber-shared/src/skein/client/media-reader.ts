/*
 * Reads byte ranges of an encrypted media object through ranged requests and an engine that
 * decrypts piece by piece. Opening fetches the header and has the engine make a session from it,
 * whose id goes with later decryptions until `close` ends it. A read turns plain positions into
 * piece numbers, fetches runs of sealed pieces, decrypts them in order and hands the wanted part
 * of each to the sink. The last few decrypted pieces stay in a small cache shared by the reads of
 * one reader.
 */
import { MAX_MEDIA_OBJECT_BYTES, MEDIA_ENCRYPTED_HEADER_BYTES, MEDIA_PLAINTEXT_CHUNK_BYTES } from '../../skein.ts'
import { SEAL_BYTES } from '../media-layout.ts'
import { SkeinError } from '../skein-error.ts'
import { isValidSession, type MediaEngine, type MediaOptions, mediaCheck } from './media-checks.ts'
import type { PortableSkeinClient } from './signed-client.ts'

const MAX_CACHED_CHUNKS = 2
const CHUNK = MEDIA_PLAINTEXT_CHUNK_BYTES
const SEALED_CHUNK = CHUNK + SEAL_BYTES
/** 4 MB in memory, against a signature and a way to the service for each piece. */
const CHUNKS_AT_ONCE = 16

export type MediaSink = (bytes: Uint8Array, offset: number) => void | Promise<void>
export interface ReadRange {
  size: number
  start: number
  end: number
}
export interface MediaReader {
  readonly size: number
  /** Both ends included. The sink gets each piece with its place in the range, and is waited for. */
  read(start: number, end: number, sink: MediaSink): Promise<ReadRange>
  close(): Promise<void>
}

/** Opens an encrypted object and reads of it only what somebody asks for. */
export async function openNativeMediaReader(
  client: PortableSkeinClient | (() => PortableSkeinClient | Promise<PortableSkeinClient>),
  engine: MediaEngine,
  mediaId: string,
  headerSha256: string,
  options: MediaOptions = {},
): Promise<MediaReader> {
  const { binding, signal, onProgress } = options
  const check = mediaCheck(engine, options)
  // Asked again for each request, so a caller that passes a function can change clients while the
  // reader is open.
  const currentClient = async () => (typeof client === 'function' ? client() : client)

  // `expectedTotal` is left out for the header alone; later answers must name the same object
  // length as that first one.
  async function fetchRange(start: number, end: number, expectedTotal?: number) {
    check()
    const fetched = await (await currentClient()).withMediaResponse(
      mediaId,
      `bytes=${start}-${end}`,
      async (response) => {
        check()
        const total = totalOf(response, start, end)
        if (total === null || (expectedTotal !== undefined && total !== expectedTotal)) {
          await response.body?.cancel().catch(() => undefined)
          throw new SkeinError('INVALID_MEDIA_RANGE')
        }
        return { total, bytes: await readBody(response, end - start + 1, check) }
      },
      signal,
    )
    check()
    return fetched
  }

  const { bytes: header, total } = await fetchRange(0, MEDIA_ENCRYPTED_HEADER_BYTES - 1)
  const session = await engine.command({ op: 'mediaOpen', header, headerSha256, ...(binding && { binding }) })
  const chunks = new Map<number, Uint8Array>()
  let isClosed = false
  async function close(): Promise<void> {
    if (isClosed) return
    // Set before the wait, so a second call does nothing and a decryption still under way sees it
    // when it returns.
    isClosed = true
    for (const chunk of chunks.values()) chunk.fill(0)
    chunks.clear()
    // A failure here is swallowed so that it doesn't replace the error that led to closing.
    await engine.command({ op: 'mediaClose', id: session.id }).catch(() => undefined)
  }
  // The engine holds a session from here on, so a failed check has to release it before the error
  // goes on.
  try {
    check()
    if (!isValidSession(session) || session.encryptedSize !== total) throw new SkeinError('INVALID_MEDIA_HEADER')
    // The engine must repeat the binding it was given; a session without it, or with another, is
    // refused.
    if (binding !== undefined && session.binding !== binding) throw new SkeinError('SKEIN_NATIVE_UPDATE_REQUIRED')
  } catch (error) {
    await close()
    throw error
  }
  const { id, size } = session

  // Plain length of a piece; only the last can be shorter than `CHUNK`. For a size of 2 * CHUNK +
  // 1000, piece 2 has 1000 bytes.
  const lengthOf = (index: number) => Math.min(CHUNK, size - index * CHUNK)

  async function decrypt(index: number, sealed: Uint8Array): Promise<Uint8Array> {
    const plain = await engine.command({ op: 'mediaDecrypt', id, index, data: sealed })
    check()
    // `close` has already wiped the cache, so nothing may be put into it afterwards.
    if (isClosed) throw new SkeinError('MEDIA_CLOSED')
    if (plain.length !== lengthOf(index)) throw new SkeinError('INVALID_MEDIA_CHUNK')
    chunks.get(index)?.fill(0)
    chunks.set(index, plain)
    // A Map iterates in the order of insertion, so the piece stored first goes first. Using a
    // cached piece doesn't renew its place.
    for (const [oldest, chunk] of chunks) {
      if (chunks.size <= MAX_CACHED_CHUNKS) break
      chunk.fill(0)
      chunks.delete(oldest)
    }
    return plain
  }

  /** The pieces from the first to the last, in order; one request brings several. */
  async function takePieces(
    first: number,
    last: number,
    take: (index: number, piece: Uint8Array) => Promise<void>,
  ): Promise<void> {
    // The index moves on in both branches. For pieces 0 to 20 with none cached, one request brings
    // 0 to 15 and the next 16 to 20. Only the start of a run is looked up, so cached pieces
    // further in are fetched again.
    for (let index = first; index <= last; ) {
      const cached = chunks.get(index)
      if (cached) {
        await take(index++, cached)
        continue
      }
      const begin = index
      const end = Math.min(last, begin + CHUNKS_AT_ONCE - 1)
      const at = MEDIA_ENCRYPTED_HEADER_BYTES + begin * SEALED_CHUNK
      // Pieces before the end of the run are full, and the last may be short. Pieces 0 to 2 of 2 *
      // CHUNK + 1000 bytes take 2 * SEALED_CHUNK + 1000 + SEAL_BYTES.
      const length = (end - begin) * SEALED_CHUNK + lengthOf(end) + SEAL_BYTES
      const { bytes } = await fetchRange(at, at + length - 1, total)
      for (; index <= end; index++) {
        const offset = (index - begin) * SEALED_CHUNK
        await take(index, await decrypt(index, bytes.subarray(offset, offset + lengthOf(index) + SEAL_BYTES)))
      }
    }
  }

  return {
    size,
    async read(start, end, sink) {
      if (isClosed) throw new SkeinError('MEDIA_CLOSED')
      check()
      // An empty object has no last byte, so its whole range is 0 to -1, which is what
      // `readNativeMedia` asks for by default. The sink isn't called.
      if (size === 0 && start === 0 && end === -1) return { size, start, end }
      // An end beyond the object is cut back to its last byte; a start beyond it is an error.
      const last = Math.min(end, size - 1)
      const isRange = Number.isSafeInteger(start) && Number.isSafeInteger(last) && start >= 0 && start <= last
      if (!isRange) throw new SkeinError('INVALID_MEDIA_RANGE')
      let done = 0
      await takePieces(Math.floor(start / CHUNK), Math.floor(last / CHUNK), async (index, piece) => {
        const from = Math.max(start, index * CHUNK)
        // A copy, because the cached piece is overwritten with zeros when it is dropped, while the
        // sink may keep what it got. From CHUNK - 2 to CHUNK + 1, piece 0 gives 2 bytes at offset
        // 0 and piece 1 gives 2 bytes at offset 2.
        const part = piece.slice(from - index * CHUNK, last + 1 - index * CHUNK)
        done += part.length
        await sink(part, from - start)
        check()
        onProgress?.(done, last - start + 1)
      })
      return { size, start, end: last }
    },
    close,
  }
}

/** Reads the whole object, or the part that the options name, and closes it. */
export async function readNativeMedia(
  client: PortableSkeinClient,
  engine: MediaEngine,
  mediaId: string,
  headerSha256: string,
  sink: MediaSink,
  options: MediaOptions & { start?: number; end?: number } = {},
): Promise<ReadRange> {
  const reader = await openNativeMediaReader(client, engine, mediaId, headerSha256, options)
  try {
    return await reader.read(options.start ?? 0, options.end ?? reader.size - 1, sink)
  } finally {
    await reader.close()
  }
}

/** How long the object is; null when the answer is not the range that was asked for. */
function totalOf(response: Response, start: number, end: number): number | null {
  const range = /^bytes (\d+)-(\d+)\/(\d+)$/.exec(response.headers.get('content-range') ?? '')
  const isAsked = response.status === 206 && Number(range?.[1]) === start && Number(range?.[2]) === end
  const total = Number(range?.[3])
  return isAsked && Number.isSafeInteger(total) && total <= MAX_MEDIA_OBJECT_BYTES ? total : null
}

/** Never holds more than was asked for, whatever the service sends. */
async function readBody(response: Response, length: number, check: () => void): Promise<Uint8Array> {
  const stream = response.body?.getReader?.()
  if (!stream) {
    const bytes = new Uint8Array(await response.arrayBuffer())
    check()
    if (bytes.length !== length) throw new SkeinError('MEDIA_INCOMPLETE')
    return bytes
  }
  const bytes = new Uint8Array(length)
  let held = 0
  try {
    for (;;) {
      const { done, value } = await stream.read()
      check()
      if (done) break
      // Tested before copying, so the first piece that goes too far ends the read.
      if (held + value.length > length) throw new SkeinError('INVALID_MEDIA_CHUNK')
      bytes.set(value, held)
      held += value.length
    }
  } finally {
    // After an error this gives up the rest of the answer; once the stream has ended it changes
    // nothing.
    await stream.cancel().catch(() => undefined)
  }
  if (held < length) throw new SkeinError('MEDIA_INCOMPLETE')
  return bytes
}
