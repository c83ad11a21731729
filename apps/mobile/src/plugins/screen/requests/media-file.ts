/*
 * Copies a plugin's media file into the cache piece by piece and returns its uri, type, size and a
 * `close` that deletes it. The caller owns the copy once the promise resolves and must call
 * `close`; on failure or abort the function removes it itself.
 */
import { bytesToHex } from '@noble/hashes/utils.js'
import { decodeBase64 } from 'tamber-shared/base64'
import { CodedError } from '@/lib/coded-error'
import { asRecord, matches, readInteger, readText } from '@/lib/read-record'
import { randomBytes } from '@/platform/device/crypto'
import { files } from '@/platform/files/files'

/**
 * 256 MiB, counted in decoded bytes; a file of exactly this size still passes.
 */
const MAX_BYTES = 268_435_456
/**
 * Allows no second slash after the folder, so the file name taken from the path can't lead out of
 * the cache folder.
 */
const MEDIA_PATH = /^\/media\/[a-f0-9]{64}\.[a-z0-9]+$/
const invalid = () => new CodedError('PLUGIN_MEDIA_INVALID')

export interface PluginMediaFile {
  uri: string
  mime: string
  size: number
  /** Deletes the copy. */
  close(): Promise<void>
}

/** Copies a picture or film of a plugin to this phone, for as long as it is looked at. */
export async function readPluginMediaFile(
  path: unknown,
  mediaKind: unknown,
  read: (path: string, offset: number) => Promise<unknown>,
  signal: AbortSignal,
): Promise<PluginMediaFile> {
  if (!matches(MEDIA_PATH, path)) throw invalid()
  // A random folder for each call: two copies of the same path don't collide, and closing one
  // leaves the other.
  const folder = `${files.cacheDirectory}plugin-media/${bytesToHex(randomBytes(24))}/`
  const uri = folder + path.slice(path.lastIndexOf('/') + 1)
  const assertOpen = () => {
    if (signal.aborted) throw new CodedError('PLUGIN_MEDIA_CLOSED')
  }
  const close = () => files.remove(folder)
  const writer = await files.openWriter(uri)
  try {
    let mime: string | null = null
    let offset = 0
    for (;;) {
      assertOpen()
      const piece = asRecord(await read(path, offset))
      assertOpen()
      const ownMime = readText(piece?.mime)
      const bytes = typeof piece?.base64 === 'string' ? decodeBase64(piece.base64) : null
      // The type must be of the requested kind and the same in each piece: 'image/png' followed by
      // 'image/jpeg' is refused.
      const isSound =
        piece?.status === 200 && ownMime?.startsWith(`${String(mediaKind)}/`) && ownMime === (mime ?? ownMime)
      if (!piece || !bytes || !isSound) throw invalid()
      mime = ownMime
      if (offset + bytes.length > MAX_BYTES) throw new CodedError('PLUGIN_MEDIA_TOO_LARGE')
      await writer.write(bytes)
      offset += bytes.length
      if (piece.nextOffset === undefined || piece.nextOffset === null) {
        await writer.close()
        return { uri, mime: mime as string, size: offset, close }
      }
      // Pieces must join without gap or overlap: after 1000 bytes from offset 0, only 1000 may
      // follow. An empty piece that promises more would otherwise loop forever.
      if (bytes.length === 0 || readInteger(piece.nextOffset) !== offset) throw invalid()
    }
  } catch (error) {
    // Closes the writer before its folder is deleted. Errors from both are swallowed so that the
    // caller gets the first cause.
    await Promise.resolve(writer.close()).catch(() => undefined)
    await close().catch(() => undefined)
    throw error
  }
}
