import { copyRemoteFile } from '@/device-link/media/copy-remote-file'
import { cutUtf8 } from '@/lib/cut-utf8'
import { randomUuid } from '@/platform/device/crypto'
import type { DownloadOptions } from '@/platform/files/download-types'
import { files } from '@/platform/files/files'
import { shareFile } from '@/platform/files/share-sheet'

const folder = `${files.cacheDirectory}shared/`
/** What Android's file systems take, in UTF-8. */
const MAX_NAME_BYTES = 255

/** Names come from agents and computers: no part of one may lead out of the folder for shared copies. */
export function shareFileName(title: string): string {
  const name = title.replace(/[/\\\0]/g, '_').trim()
  if (name === '' || name === '.' || name === '..') return 'file'
  const dot = name.lastIndexOf('.')
  const ending = dot > 0 && name.length - dot <= 12 ? name.slice(dot) : ''
  return cutUtf8(name.slice(0, name.length - ending.length), MAX_NAME_BYTES - ending.length * 3) + ending
}

/** Where a file has to lie for another app to get it under this name. Two of one name must not meet. */
export const newSharedPath = (title: string): string =>
  `${folder}${randomUuid()}/${encodeURIComponent(shareFileName(title))}`

/** Hands a copy of what stands at an address to another app. */
export async function shareFileCopy(
  title: string,
  source: string,
  mimeType?: string,
  options?: DownloadOptions,
): Promise<void> {
  const path = newSharedPath(title)
  await copyRemoteFile(source, path, options)
  await shareFile(path, { mimeType, title })
}

/** The app that took a copy may read it much later; it goes with the account that it came from. */
export const clearSharedCopies = (): Promise<void> => files.remove(folder)
