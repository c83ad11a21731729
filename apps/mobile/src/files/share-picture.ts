import { decodeBase64 } from 'tamber-shared/base64'
import { httpRequest } from '@/platform/http'
import { shareFile } from '@/platform/share-sheet'
import { imageMimeFromUrl } from './remote-file-names'
import { shareFileCopy } from './share-copy'

const DOWNLOAD_MS = 120_000

/** Hands a picture that can be seen here to another app. */
export async function sharePicture(url: string, title: string, mimeType?: string | null): Promise<void> {
  const mime = mimeType ?? imageMimeFromUrl(url) ?? undefined
  if (url.startsWith('file://')) return shareFile(url, { mimeType: mime, title })
  const [, inlineMime, inline] = /^data:([^;,]+);base64,(.*)$/s.exec(url) ?? []
  const bytes = inline ? decodeBase64(inline) : await download(url)
  if (!bytes) throw new Error('The picture holds no data')
  await shareFileCopy(title, bytes, inlineMime ?? mime ?? 'image/jpeg')
}

async function download(url: string): Promise<Uint8Array> {
  const response = await httpRequest(url, { timeoutMs: DOWNLOAD_MS })
  if (!response.ok) throw new Error(`The picture could not be read (${response.status})`)
  return new Uint8Array(await response.arrayBuffer())
}
