/*
 * Uploads a stored file in the browser with one PUT, reporting bytes as they leave and resolving
 * with whatever status the server gives.
 */
import type { UploadFile } from './file-upload-types'
import { files } from './files'

/** `fetch` tells nothing of its progress; the older request does. */
export const uploadFileNative: UploadFile = async (url, path, { headers, signal, onProgress }) => {
  const content = new Blob([await files.readBytes(path)])
  return new Promise((resolve, reject) => {
    const request = new XMLHttpRequest()
    const abort = () => request.abort()
    // Wraps each ending, so the abort listener doesn't stay on a signal that may outlive this
    // request.
    const settle = (work: () => void) => () => {
      signal?.removeEventListener('abort', abort)
      work()
    }
    // Headers can be set only after `open`.
    request.open('PUT', url)
    for (const [name, value] of Object.entries(headers)) request.setRequestHeader(name, value)
    request.upload.onprogress = ({ loaded }) => onProgress?.(loaded)
    // A 404 or 500 ends here too; `onerror` is for requests that got no usable answer.
    request.onload = settle(() => resolve({ status: request.status, body: request.responseText }))
    request.onerror = settle(() => reject(new Error('Network request failed')))
    request.onabort = settle(() => reject(new DOMException('The upload was cancelled', 'AbortError')))
    signal?.addEventListener('abort', abort)
    if (signal?.aborted) abort()
    else request.send(content)
  })
}
