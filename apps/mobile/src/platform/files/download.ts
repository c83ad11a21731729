import { DownloadTask, File } from 'expo-file-system'
import { refusePlainHttp } from '../network/plain-http'
import type { DownloadToFile } from './download-types'
import { files } from './files'

/** The system writes the file; nothing of it passes through the app's memory. */
export const downloadToFile: DownloadToFile = async (url, path, options = {}) => {
  refusePlainHttp(url)
  const { signal, onProgress, maxBytes = Number.POSITIVE_INFINITY } = options
  const tooLarge = new AbortController()
  const stop = () => tooLarge.abort()
  signal?.addEventListener('abort', stop, { once: true })
  if (signal?.aborted) stop()
  // The writer makes the folders on the way, and an empty file that the system then fills.
  await (await files.openWriter(path)).close()
  const task = new DownloadTask(url, new File(path), {
    signal: tooLarge.signal,
    onProgress({ bytesWritten, totalBytes }) {
      if (bytesWritten > maxBytes) stop()
      else onProgress?.(bytesWritten, Math.max(0, totalBytes))
    },
  })
  try {
    const file = await task.downloadAsync()
    if (!file || (await files.info(path))?.size === undefined) throw new Error('The download did not end')
    if (((await files.info(path))?.size ?? 0) > maxBytes) throw new Error('The file is larger than it may be')
  } catch (error) {
    await files.remove(path).catch(() => undefined)
    throw error
  } finally {
    signal?.removeEventListener('abort', stop)
    task.release()
  }
}
