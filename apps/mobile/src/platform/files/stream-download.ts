import { refusePlainHttp } from '../network/plain-http'
import type { DownloadToFile } from './download-types'
import type { Files } from './files-types'

/** For systems whose `fetch` hands out the body while it comes. */
export const createStreamDownload =
  ({ openWriter, remove }: Pick<Files, 'openWriter' | 'remove'>): DownloadToFile =>
  async (url, path, { signal, onProgress, maxBytes = Number.POSITIVE_INFINITY } = {}) => {
    refusePlainHttp(url)
    const response = await fetch(url, { signal, credentials: 'omit' })
    if (!response.ok || !response.body) throw new Error(`The download was refused (${response.status})`)
    const total = Number(response.headers.get('content-length')) || 0
    const reader = response.body.getReader()
    const writer = await openWriter(path)
    let written = 0
    try {
      for (let part = await reader.read(); !part.done; part = await reader.read()) {
        written += part.value.length
        if (written > maxBytes) throw new Error('The file is larger than it may be')
        await writer.write(part.value)
        onProgress?.(written, total)
      }
      await writer.close()
    } catch (error) {
      await reader.cancel().catch(() => undefined)
      await writer.close().catch(() => undefined)
      await remove(path).catch(() => undefined)
      throw error
    }
  }
