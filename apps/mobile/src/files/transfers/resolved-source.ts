/*
 * Wraps a lookup of an address as a file source. Opening, reading as text and saving each run the
 * lookup again, so no address is kept between calls. Opening passes the address on as it is, while
 * the other two copy what stands there to a path first.
 */
import { copyRemoteFile } from '@/device-link/media/copy-remote-file'
import { newStagedPath } from '@/device-link/media/peer-file-cache'
import { files } from '@/platform/files/files'
import type { FileSource } from './file-source'
import { readOpenedText } from './read-file-text'

export interface ResolvedPreview {
  url: string
  mimeType?: string
}

/** A file for which somebody else finds the address: an attachment, or what a message brings along. */
export function createResolvedSource(
  name: string,
  resolve: (signal: AbortSignal) => ResolvedPreview | Promise<ResolvedPreview>,
): FileSource {
  const found = async (signal = new AbortController().signal) => {
    const resolved = await resolve(signal)
    // The lookup may ignore the signal: an answer after an abort is dropped here, before any copy
    // begins.
    signal.throwIfAborted()
    return resolved
  }
  return {
    ...{ name, path: '' },
    async open({ signal } = {}) {
      const { url, mimeType = '' } = await found(signal)
      return { url, mimeType, size: 0, release: () => undefined }
    },
    async readText(signal) {
      const { url, mimeType = '' } = await found(signal)
      const path = await newStagedPath()
      await copyRemoteFile(url, path, { signal })
      const size = (await files.info(path))?.size ?? 0
      // The staged copy goes once the reader calls release.
      return readOpenedText({ url: path, mimeType, size, release: () => void files.remove(path) })
    },
    async save(path, options) {
      const { url, mimeType } = await found(options.signal)
      await copyRemoteFile(url, path, options)
      return { mimeType }
    },
  }
}
