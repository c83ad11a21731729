import { basenameRemotePath } from 'tamber-shared/remote-path'
import {
  buildFileBrowserGridItems,
  type FileBrowserItem,
  type FileSort,
  fileThumbKind,
} from '../browser/file-browser-items'
import type { FolderEntry } from '../browser/folder-entries'

/**
 * The files beside the one that was opened, in the order of its folder. Pictures have a gallery of their own. A file
 * that its folder does not list, or not any more, stands alone.
 */
export function previewSiblings(
  entries: readonly FolderEntry[],
  sort: FileSort,
  opened: string,
  current = opened,
): FileBrowserItem[] {
  const siblings = buildFileBrowserGridItems(entries, sort).filter(
    (item) => item.kind === 'file' && (item.relPath === opened || fileThumbKind(item) !== 'image'),
  )
  if (siblings.some(({ relPath }) => relPath === current || relPath === opened)) return siblings
  const name = basenameRemotePath(opened)
  return buildFileBrowserGridItems([{ type: 'file', name, relPath: opened, size: 0, mtimeMs: 0 }], 'name')
}
