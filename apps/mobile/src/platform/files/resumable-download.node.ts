/*
 * Downloads with `fetch`, gathers the bytes in memory and writes the file once the stream ends or
 * breaks.
 */
import { files } from './files.node'
import type { ResumeDownload } from './resumable-download-types'

/** With `fetch`, byte for byte as the sender gives them. */
export const resumeDownload: ResumeDownload = async (url, path, offset, { signal, onProgress }) => {
  try {
    const response = await fetch(url, { signal, headers: offset > 0 ? { range: `bytes=${offset}-` } : {} })
    if (!response.ok || !response.body) throw new Error(`HTTP ${response.status}`)
    const rest = Number(response.headers.get('content-length')) || 0
    // A sender may ignore the range and answer 200 with everything, so counting restarts at 0.
    // With offset 100, a 206 announcing 400 bytes gives a total of 500.
    let written = response.status === 206 ? offset : 0
    const total = written + rest
    if (written === 0) await files.writeBytes(path, new Uint8Array())
    const before = written === 0 ? [] : [await files.readBytes(path)]
    const parts: Uint8Array[] = [...before]
    try {
      for await (const part of response.body) {
        parts.push(part)
        written += part.length
        onProgress(written, total)
      }
    } finally {
      // Also runs on abort, so the bytes received so far are kept for resuming.
      await files.writeBytes(path, new Uint8Array(Buffer.concat(parts)))
    }
    return true
  } catch (error) {
    if (signal.aborted) return false
    throw error
  }
}
