/*
 * Turns a media address into bytes, reading local files and inline data itself and requesting the
 * rest.
 */
import { decodeBase64 } from 'tamber-shared/base64'
import { files } from '@/platform/files/files'
import { httpRequest } from '@/platform/network/http'

const DOWNLOAD_MS = 600_000

/** Reads a medium from any address that a viewer can load. */
export async function readMediaSource(url: string): Promise<Uint8Array> {
  if (/^(file|blob):/.test(url)) return files.readBytes(url)
  // Without a `;base64` marker `inline` stays undefined; that case, like a payload that decodes to
  // null, goes on to the request.
  const [, inline] = /^data:[^,]*;base64,(.*)$/s.exec(url) ?? []
  const bytes = inline === undefined ? null : decodeBase64(inline)
  if (bytes) return bytes
  const response = await httpRequest(url, { timeoutMs: DOWNLOAD_MS })
  if (!response.ok) throw new Error(`The medium could not be read (${response.status})`)
  return new Uint8Array(await response.arrayBuffer())
}
