/*
 * Uploads a file with one `fetch` PUT, after reading it whole into memory.
 */
import type { UploadFile } from './file-upload-types'
import { files } from './files.node'

export const uploadFileNative: UploadFile = async (url, path, { headers, signal, onProgress }) => {
  const body = await files.readBytes(path)
  const response = await fetch(url, { method: 'PUT', headers, body, signal })
  // Called once, when the answer's headers are in.
  onProgress?.(body.length)
  return { status: response.status, body: await response.text() }
}
