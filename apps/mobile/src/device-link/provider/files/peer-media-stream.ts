/*
 * Lets a native player read a computer's video or audio in byte ranges instead of waiting for the
 * whole file. The first range is fetched before an engine is started, which shows that the way is
 * open; later requests go through the range reader to fetchRange. The stream is recorded with the
 * returned result, through which the caller gets its URL and closes it.
 */
import { encodeBase64Url } from 'tamber-shared/base64url'
import { FILE_PEER_MAX_BYTES, FILE_PEER_RANGE_BYTES } from 'tamber-shared/file-peer/file-peer-messages'
import { CodedError } from '@/lib/coded-error'
import { randomBytes, randomUuid } from '@/platform/device/crypto'
import { files } from '@/platform/files/files'
import { type PeerFileDescription, tryMobilePeerFileRange } from '../../media/peer-hooks'
import { peerMediaUri, recordPeerMediaPlayback, releasePeerMedia } from '../../media/peer-media'
import { type RemoteMediaResult, validFileVersion } from '../../media/remote-media'
import {
  type ByteStreamReader,
  MobileSkeinEngine,
  type NativeByteStream,
  openNativeByteStream,
} from '../../skein/skein-engine'

const MAX_STREAMS = 4

const streams = new Set<NativeByteStream>()
/**
 * Openings that have no stream in the set yet. Without this count, five calls at once would each
 * find the set empty and pass the limit.
 */
let opening = 0

/** Sound and video as a player asks for them, piece by piece from the computer. Null when that is not possible here. */
export async function openPeerMediaStream(
  deviceId: string,
  url: string,
  file: PeerFileDescription,
  isCurrent: () => boolean,
  signal?: AbortSignal,
): Promise<RemoteMediaResult | null> {
  const { size, mimeType, version } = file
  const isPlayable = /^(?:video|audio)\//.test(mimeType) && Number.isSafeInteger(size) && size > 0
  if (!MobileSkeinEngine.servesPlayers() || !validFileVersion(version) || !isPlayable || size > FILE_PEER_MAX_BYTES)
    return null
  // Streams that have closed leave the set only here, just before they would be counted.
  for (const stream of streams) if (!stream.isOpen()) streams.delete(stream)
  if (streams.size + opening >= MAX_STREAMS) return null

  const assertCurrent = () => {
    if (!isCurrent() || signal?.aborted) throw new CodedError('FILE_PEER_CANCELLED')
  }
  const readRange = (start: number, end: number) => fetchRange(deviceId, url, { start, end, version }, signal)
  // Nothing is awaited between the limit check and this line, so two calls cannot both take the
  // last place; the finally gives it back.
  opening++
  try {
    // Both ends of a range are inclusive, hence the minus one: a file of 100 bytes is asked for as
    // 0 to 99.
    const head = await readRange(0, Math.min(size, FILE_PEER_RANGE_BYTES) - 1)
    if (!head) return null
    assertCurrent()
    const seed = encodeBase64Url(randomBytes(32))
    const options = { seed, context: 'zephyn-file-player', deviceId: randomUuid(), udp: false }
    const engine = await MobileSkeinEngine.create(options, assertCurrent)
    try {
      const createReader = () => createRangeReader(size, head, readRange, assertCurrent)
      const stream = await openNativeByteStream(engine, mimeType, createReader, { assertCurrent, signal })
      streams.add(stream)
      const result: RemoteMediaResult = { size, mimeType, version, ossKey: '' }
      recordPeerMediaPlayback(result, stream)
      return result
    } catch (error) {
      // Without a stream nobody else would end this engine. A failure to destroy it must not hide
      // the first error.
      await engine.destroy().catch(() => undefined)
      throw error
    }
  } finally {
    opening--
  }
}

type ReadRange = (start: number, end: number) => Promise<Uint8Array | null>

function createRangeReader(
  size: number,
  firstBytes: Uint8Array,
  readRange: ReadRange,
  assertCurrent: () => void,
): ByteStreamReader {
  let head: Uint8Array | null = firstBytes
  let last: { start: number; end: number; bytes: Promise<Uint8Array | null> } | null = null
  return {
    size,
    async read(start, end, sink) {
      assertCurrent()
      let bytes: Uint8Array | null
      // With a head of 100 bytes, 0 to 99 is served from memory, while 50 to 100 is fetched whole.
      if (head && end < head.length) bytes = head.subarray(start, end + 1)
      else {
        // A player that reads on never comes back to the beginning often enough to keep it in memory.
        head = null
        // The promise is kept, not the bytes, so an equal request joins one that still runs.
        // Keeping just the last range bounds the memory.
        if (last?.start !== start || last.end !== end) last = { start, end, bytes: readRange(start, end) }
        bytes = await last.bytes
      }
      if (!bytes) throw new CodedError('FILE_PEER_UNAVAILABLE')
      assertCurrent()
      // The offset counts from the start of the range, not of the file.
      await sink(0, bytes)
    },
    close() {
      head = null
      last = null
    },
  }
}

async function fetchRange(
  deviceId: string,
  url: string,
  range: { start: number; end: number; version: string },
  signal?: AbortSignal,
): Promise<Uint8Array | null> {
  const part = await tryMobilePeerFileRange(deviceId, url, range, signal)
  if (!part) return null
  const uri = peerMediaUri(part)
  try {
    const length = range.end - range.start + 1
    // Each range is held to the version seen at opening, so the player does not get pieces of two
    // files.
    if (!uri || part.size !== length || part.version !== range.version) throw new CodedError('FILE_PEER_CHANGED')
    const bytes = await files.readBytes(uri)
    if (bytes.length !== length) throw new CodedError('FILE_PEER_SIZE')
    return bytes
  } finally {
    releasePeerMedia(uri)
  }
}
