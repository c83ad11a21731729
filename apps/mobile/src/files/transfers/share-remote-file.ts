import { files } from '@/platform/files/files'
import { shareFile } from '@/platform/files/share-sheet'
import { shareMimeForFileName } from '../kinds/share-mime'
import type { FileSource, OpenFileOptions } from './file-source'
import { newSharedPath } from './share-copy'

/** Fetches a file and hands it to another app. Whoever gives up waiting leaves nothing on the phone. */
export async function shareRemoteFile(file: FileSource, options: OpenFileOptions = {}): Promise<void> {
  const path = newSharedPath(file.name)
  try {
    const { mimeType } = await file.save(path, options)
    options.signal?.throwIfAborted()
    const named = shareMimeForFileName(file.name)
    await shareFile(path, { title: file.name, mimeType: named.endsWith('octet-stream') ? (mimeType ?? named) : named })
  } catch (error) {
    await files.remove(path).catch(() => undefined)
    throw error
  }
}
