import { File, UploadType } from 'expo-file-system'
import { refusePlainHttp } from '../network/plain-http'
import type { UploadFile } from './file-upload-types'

/** The file goes out as it lies there, without passing through memory. */
export const uploadFileNative: UploadFile = async (url, path, { headers, signal, onProgress }) => {
  refusePlainHttp(url)
  return new File(path).upload(url, {
    httpMethod: 'PUT',
    uploadType: UploadType.BINARY_CONTENT,
    headers,
    signal,
    onProgress: ({ bytesSent }) => onProgress?.(bytesSent),
  })
}
