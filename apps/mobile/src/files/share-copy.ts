import { files } from '@/platform/files/files'
import { shareFile } from '@/platform/files/share-sheet'

const folder = `${files.cacheDirectory}shared/`

/** Names come from agents and computers: no part of one may lead out of the folder for shared copies. */
function shareFileName(title: string): string {
  const name = title.replace(/[/\\\0]/g, '_').trim()
  return name === '' || name === '.' || name === '..' ? 'file' : name
}

/** Hands a copy of a file to another app. */
export async function shareFileCopy(title: string, bytes: Uint8Array, mimeType?: string): Promise<void> {
  const path = `${folder}${encodeURIComponent(shareFileName(title))}`
  await files.writeBytes(path, bytes)
  await shareFile(path, { mimeType, title })
}

/** The app that took a copy may read it much later; it goes with the account that it came from. */
export const clearSharedCopies = (): Promise<void> => files.remove(folder)
