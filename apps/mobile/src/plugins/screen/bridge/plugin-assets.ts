import { decodeBase64 } from 'tamber-shared/base64'
import {
  PLUGIN_ASSET_PIECE_BYTES as PIECE_BYTES,
  PLUGIN_PAGE_MAX_BUNDLE_BYTES,
  PLUGIN_PAGE_MAX_FILES,
} from 'tamber-shared/plugin-records/surfaces'
import { CodedError } from '@/lib/coded-error'
import { asRecord, readInteger, readName, readText } from '@/lib/read-record'
import { createSlots } from '@/lib/slots'
import type { PageFile } from '@/ui/page-of-files/page-of-files'

export interface PluginFile {
  size: number
  mime: string
}
export type PluginFiles = ReadonlyMap<string, PluginFile>
const PIECES_AT_ONCE = 4
const invalid = () => new CodedError('PLUGIN_ASSET_INVALID')

const isPlainPath = (path: string) =>
  !path.includes('\\') && path.split('/').every((segment) => segment !== '' && segment !== '.' && segment !== '..')

/** Which files a page has, as its computer lists them. Refused before any of them is read. */
export function readPluginFiles(value: unknown, entry: unknown): PluginFiles {
  if (!Array.isArray(value) || value.length > PLUGIN_PAGE_MAX_FILES) throw new CodedError('PLUGIN_PAGE_INVALID')
  const files = new Map<string, PluginFile>()
  let total = 0
  for (const listed of value) {
    const file = asRecord(listed)
    const path = readName(file?.path)
    const size = readInteger(file?.size, 0)
    const mime = readText(file?.mime)
    if (!path || size === null || mime === null || !isPlainPath(path)) throw invalid()
    total += size
    files.set(path, { size, mime })
  }
  if (!files.has(String(entry))) throw new CodedError('PLUGIN_PAGE_INVALID')
  if (total > PLUGIN_PAGE_MAX_BUNDLE_BYTES) throw new CodedError('PLUGIN_PAGE_BUNDLE_TOO_LARGE')
  return files
}

/** The bytes of one piece, which must be as many as its place in the file calls for. */
function readPiece(chunk: unknown, { mime }: PluginFile, expected: number): Uint8Array {
  const piece = asRecord(chunk)
  const base64 = readText(piece?.base64)
  const isWhole =
    piece?.mime === mime && base64?.length === 4 * Math.ceil(expected / 3) && /^[A-Za-z0-9+/]*={0,2}$/.test(base64)
  const bytes = isWhole ? decodeBase64(base64) : null
  if (bytes?.length !== expected) throw invalid()
  return bytes
}

interface ReaderOptions {
  files: PluginFiles
  readChunk(path: string, offset: number): Promise<unknown>
  /** Throws once nobody looks at the page any more. */
  check(): void
}

/** Hands a page its files as it asks for them, straight from the computer: none is kept here. */
export function createPluginAssets({ files, readChunk, check }: ReaderOptions) {
  const inSlot = createSlots(PIECES_AT_ONCE)
  return async (path: string): Promise<PageFile | null> => {
    const file = files.get(path)
    if (!file) return null
    const readAt = (offset: number) =>
      inSlot(async () => {
        check()
        return readPiece(await readChunk(path, offset), file, Math.min(PIECE_BYTES, file.size - offset))
      })
    return {
      size: file.size,
      mimeType: file.mime.split(';', 1)[0]?.trim().toLowerCase(),
      async read(offset, length) {
        const bytes = new Uint8Array(length)
        const starts = Array.from({ length: Math.ceil(length / PIECE_BYTES) }, (_, at) => at * PIECE_BYTES)
        await Promise.all(starts.map(async (start) => bytes.set(await readAt(offset + start), start)))
        return bytes
      },
    }
  }
}
