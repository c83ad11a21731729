/*
 * Starts or resumes a download as a system task; an abort pauses it instead of cancelling it.
 */
import { DownloadTask, File } from 'expo-file-system'
import { refusePlainHttp } from '../network/plain-http'
import type { ResumeDownload } from './resumable-download-types'

export const resumeDownload: ResumeDownload = async (url, path, offset, { signal, onProgress }) => {
  refusePlainHttp(url)
  const options = {
    onProgress: ({ bytesWritten, totalBytes }: { bytesWritten: number; totalBytes: number }) =>
      onProgress(bytesWritten, Math.max(0, totalBytes)),
  }
  // A saved task is rebuilt from the offset alone, passed as text.
  const task =
    offset > 0
      ? DownloadTask.fromSavable({ url, fileUri: path, isDirectory: false, resumeData: String(offset) }, options)
      : new DownloadTask(url, new File(path), options)
  const pause = () => {
    if (task.state === 'active') task.pause()
  }
  signal.addEventListener('abort', pause, { once: true })
  try {
    // A signal aborted earlier fires no event, so it is checked before starting.
    if (signal.aborted) return false
    // A paused task ends in null, which becomes false.
    return (await (offset > 0 ? task.resumeAsync() : task.downloadAsync())) !== null
  } finally {
    signal.removeEventListener('abort', pause)
    task.release()
  }
}
