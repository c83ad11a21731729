import { decodeBase64 } from 'tamber-shared/base64'
import type { ApiFetchOptions } from '@/auth/api-fetch'
import { deviceLinkMediaApiBaseUrl } from '@/device-link/client/self-hosted-relay'
import { asRecord, readName } from '@/lib/read-record'
import { files } from '@/platform/files'
import { httpRequest } from '@/platform/http'
import { peerMediaUri, releasePeerMedia } from './peer-media'
import type { RemoteMediaResult } from './remote-media'

const DOWNLOAD_MS = 600_000

/** Gives the bytes of a computer's file, whichever way they came, and leaves no copy behind. */
export function createRemoteMediaBytes(apiFetch: (path: string, options: ApiFetchOptions) => Promise<unknown>) {
  async function download(key: string): Promise<Uint8Array> {
    const request = { baseUrl: deviceLinkMediaApiBaseUrl(key), body: { key } }
    try {
      const answer = await apiFetch('/api/device-link/media/presign-get', { ...request, method: 'POST' })
      const response = await httpRequest(readName(asRecord(answer)?.getUrl) ?? '', { timeoutMs: DOWNLOAD_MS })
      if (!response.ok) throw new Error(`The file's copy could not be read (${response.status})`)
      return new Uint8Array(await response.arrayBuffer())
    } finally {
      apiFetch('/api/device-link/media', { ...request, method: 'DELETE' }).catch(() => undefined)
    }
  }

  return async (result: RemoteMediaResult): Promise<Uint8Array> => {
    const inline = decodeBase64(result.inlineBase64)
    if (inline) return inline
    const staged = peerMediaUri(result)
    if (staged) return files.readBytes(staged).finally(() => releasePeerMedia(staged))
    if (result.ossKey) return download(result.ossKey)
    throw new Error('The file did not come with the answer')
  }
}
