import { decodeBase64 } from 'tamber-shared/base64'
import { concatBytes } from 'tamber-shared/concat-bytes'
import { CodedError } from '@/lib/coded-error'
import { asRecord, readInteger, readName, readNumber, readText } from '@/lib/read-record'
import type { PageFile } from '@/ui/page-of-files/page-of-files'

const MAX_BYTES = 8_388_608
const LOCAL_HOSTS = ['localhost', '127.0.0.1', '[::1]']
const invalid = () => new CodedError('INVALID_PREVIEW_RESPONSE')

const decoded = (path: string): string => {
  try {
    return decodeURIComponent(path)
  } catch {
    return path
  }
}

/** A page that only the computer itself can reach. Null for any other address, and for what is none. */
export function localPreviewAddress(address: string): { url: URL; entry: string } | null {
  const url = URL.canParse(address) ? new URL(address) : null
  const isLocal = url && /^https?:$/.test(url.protocol) && LOCAL_HOSTS.includes(url.hostname)
  if (!isLocal) return null
  const path = decoded(url.pathname.slice(1))
  return { url, entry: `${path}${path === '' || path.endsWith('/') ? 'index.html' : ''}${url.search}` }
}

export type ReadPreview = (url: string, offset: number, revision?: string) => Promise<unknown>

/** The files of a server on the computer. One that changes while it is read is refused. */
export function createPreviewFiles({ url, entry }: { url: URL; entry: string }, read: ReadPreview) {
  return async (path: string, signal: AbortSignal): Promise<PageFile | null> => {
    // A server may answer to its folder alone, not to a file in it.
    const target = path === entry ? url.href : addressOf(url.origin, path)
    const pieces: Uint8Array[] = []
    let offset = 0
    let revision: string | undefined
    for (;;) {
      signal.throwIfAborted()
      const piece = asRecord(await read(target, offset, revision))
      const bytes = decodeBase64(readText(piece?.base64) ?? '')
      const ownRevision = readText(piece?.revision)
      if (!piece || !bytes || typeof piece.base64 !== 'string' || ownRevision === null) throw invalid()
      if (revision !== undefined && ownRevision !== revision) throw new CodedError('PREVIEW_CHANGED')
      revision = ownRevision
      pieces.push(bytes)
      offset += bytes.length
      if (offset > MAX_BYTES) throw new CodedError('PREVIEW_TOO_LARGE')
      if (piece.nextOffset === undefined || piece.nextOffset === null) {
        const isMissing = (readNumber(piece.status) ?? 200) >= 400
        return isMissing && path !== entry ? null : fileOf(pieces, offset, readName(piece.mime))
      }
      if (bytes.length === 0 || readInteger(piece.nextOffset) !== offset) throw invalid()
    }
  }
}

/** What follows a "?" is written as the page wrote it. */
function addressOf(origin: string, path: string): string {
  const [file = '', query] = path.split(/\?(.*)/s)
  return `${origin}/${encodeURI(file).replaceAll('#', '%23')}${query === undefined ? '' : `?${query}`}`
}

function fileOf(pieces: readonly Uint8Array[], size: number, mime: string | null): PageFile {
  const whole = concatBytes(pieces)
  return {
    size,
    ...(mime && { mimeType: mime.split(';', 1)[0]?.trim().toLowerCase() }),
    read: async (offset, length) => whole.subarray(offset, offset + length),
  }
}
