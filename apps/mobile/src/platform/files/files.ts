/*
 * Implements `Files` on a phone with the objects of `expo-file-system`. Methods that write a file
 * first call `ensureParent`, since the folders on the way may not exist yet. `replaceText` and
 * `rename` both end in `replace`, which puts a file in another's place in one step.
 */
import { Directory, File, FileMode, Paths } from 'expo-file-system'
import { moveAsync } from 'expo-file-system/legacy'
import type { Files } from './files-types'

function parentOf(path: string): Directory {
  return new Directory(path.slice(0, path.replace(/\/+$/, '').lastIndexOf('/') + 1))
}
function ensureParent(path: string): void {
  const parent = parentOf(path)
  if (!parent.exists) parent.create({ intermediates: true, idempotent: true })
}

/** One step of the file system. `File.move` deletes what stands there first, and a crash in between would lose both. */
const replace = (from: string, to: string) => moveAsync({ from, to })

export const files: Files = {
  documentDirectory: Paths.document.uri,
  cacheDirectory: Paths.cache.uri,
  readText: (path) => new File(path).text(),
  async readBytes(path, range) {
    if (!range) return new File(path).bytes()
    const handle = new File(path).open(FileMode.ReadOnly)
    try {
      // The read begins where the handle stands, so the offset has to be set first.
      handle.offset = range.offset
      return await handle.readBytes(range.length)
    } finally {
      handle.close()
    }
  },
  async writeText(path, text) {
    ensureParent(path)
    await new File(path).write(text)
  },
  async writeBytes(path, bytes) {
    ensureParent(path)
    await new File(path).write(bytes)
  },
  async appendText(path, text) {
    ensureParent(path)
    await new File(path).write(text, { append: true })
  },
  async openWriter(path) {
    ensureParent(path)
    const file = new File(path)
    // Overwriting empties an earlier file, so none of its bytes can remain behind shorter new
    // content.
    file.create({ overwrite: true })
    const handle = file.open(FileMode.WriteOnly)
    return { write: async (bytes) => handle.writeBytes(bytes), close: async () => handle.close() }
  },
  async replaceText(path, text) {
    ensureParent(path)
    // Beside the target, so the final move stays within one folder. A text left there by an
    // interrupted call is overwritten by the next one.
    const beside = `${path}.new`
    await new File(beside).write(text)
    await replace(beside, path)
  },
  async rename(from, to) {
    ensureParent(to)
    await replace(from, to)
  },
  async copy(from, to) {
    ensureParent(to)
    await new File(from).copy(new File(to), { overwrite: true })
  },
  async remove(path) {
    // The path alone doesn't tell a folder from a file, so the folder is tried first; when neither
    // exists, nothing happens.
    const directory = new Directory(path)
    if (directory.exists) return directory.delete()
    const file = new File(path)
    if (file.exists) file.delete()
  },
  async makeDirectory(path) {
    new Directory(path).create({ intermediates: true, idempotent: true })
  },
  async list(path) {
    const directory = new Directory(path)
    return directory.exists ? directory.list().map((entry) => entry.name) : []
  },
  async info(path) {
    const file = new File(path)
    // A file without a known modification time reports 0. Folders report 0 for both size and time,
    // so neither number says anything about their content.
    if (file.exists) return { size: file.size, modifiedAt: file.modificationTime ?? 0, isDirectory: false }
    return new Directory(path).exists ? { size: 0, modifiedAt: 0, isDirectory: true } : null
  },
  freeBytes: async () => Paths.availableDiskSpace,
}
