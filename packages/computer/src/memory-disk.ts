/*
 * Keeps a whole file tree in maps, with normalized absolute paths as keys, behind the same
 * interface as a real disk. Writes, appends and renames all pass through keep, which creates
 * parent folders and then tells the watchers of the containing folder. Listeners run
 * synchronously, after the maps have changed.
 */
import { utf8Bytes } from 'tamber-shared/base64url'
import { digestOf } from 'tamber-shared/digest'
import { type Disk, type DiskEntry, notThere } from './machine.ts'
import { basename, dirname, normalize, sep } from './paths.ts'

interface Kept {
  bytes: Uint8Array
  mtimeMs: number
}

/** Files that are gone with the program. It has no links. */
export function createMemoryDisk(now: () => number): Disk {
  const files = new Map<string, Kept>()
  // The root must be there from the start, since makeFolder climbs through the parents until it
  // meets a known folder.
  const folders = new Map<string, number>([[sep, now()]])
  const watches = new Map<string, Set<(event: string, name: string | null) => void>>()

  // Only watchers of the direct parent hear of a change: writing "/a/b/c.txt" tells those of
  // "/a/b" with the name "c.txt", not those of "/a".
  const tell = (event: string, path: string) => {
    for (const listener of watches.get(dirname(path)) ?? []) listener(event, basename(path))
  }
  function makeFolder(given: string): void {
    const path = normalize(given)
    if (folders.has(path)) return
    // Parents come first, so for a new "/a/b" the watchers of "/" hear of "a" before "b" exists.
    makeFolder(dirname(path))
    folders.set(path, now())
    tell('rename', path)
  }
  function keep(given: string, content: string | Uint8Array): void {
    const path = normalize(given)
    makeFolder(dirname(path))
    // Must be asked before the set below, which would make every file look old. New files are told
    // as "rename", overwritten ones as "change".
    const isNew = !files.has(path)
    // Given bytes are copied, so a caller may reuse its buffer afterwards.
    files.set(path, { bytes: typeof content === 'string' ? utf8Bytes(content) : content.slice(), mtimeMs: now() })
    tell(isNew ? 'rename' : 'change', path)
  }
  // Returns the stored array, not a copy. A later write puts a new array in its place, so an
  // earlier reader keeps the old content.
  function readNow(path: string): Uint8Array {
    const file = files.get(normalize(path))
    if (!file) throw notThere(path)
    return file.bytes
  }
  function stat(given: string): DiskEntry | null {
    const path = normalize(given)
    const file = files.get(path)
    if (file) return { kind: 'file', size: file.bytes.length, mtimeMs: file.mtimeMs }
    const madeAt = folders.get(path)
    return madeAt === undefined ? null : { kind: 'dir', size: 0, mtimeMs: madeAt }
  }

  return {
    ...{ stat, lstat: stat, makeFolder, readNow, writeNow: keep },
    realPath: async (path) => (stat(path) ? normalize(path) : null),
    async list(given) {
      const folder = normalize(given)
      if (!folders.has(folder)) throw notThere(given)
      // The root is left out because it is its own parent and would otherwise list itself.
      const below = (path: string) => path !== sep && dirname(path) === folder
      return [
        ...[...folders.keys()].filter(below).map((path) => ({ name: basename(path), kind: 'dir' as const })),
        ...[...files.keys()].filter(below).map((path) => ({ name: basename(path), kind: 'file' as const })),
      ]
    },
    read: async (path) => readNow(path),
    write: async (path, content) => keep(path, content),
    async append(path, content) {
      // A file that isn't there counts as empty, so append creates it.
      const old = files.get(normalize(path))?.bytes ?? new Uint8Array()
      const more = typeof content === 'string' ? utf8Bytes(content) : content
      const bytes = new Uint8Array(old.length + more.length)
      bytes.set(old)
      bytes.set(more, old.length)
      keep(path, bytes)
    },
    async rename(from, to) {
      // A missing source throws here, before anything has changed. The target is told first, then
      // the old name.
      keep(to, readNow(from))
      files.delete(normalize(from))
      tell('rename', normalize(from))
    },
    async remove(path) {
      if (files.delete(normalize(path))) tell('rename', normalize(path))
    },
    digest: async (path) => digestOf(readNow(path)),
    async open(path) {
      // The array is held from this moment, so later writes or renames don't affect an open file.
      // With 10 bytes, a read of 8 at position 6 gives the last 4.
      const bytes = readNow(path)
      return { read: async (at, length) => bytes.slice(at, at + length), close: async () => undefined }
    },
    watch(given, onChange) {
      const folder = normalize(given)
      if (!folders.has(folder)) throw notThere(given)
      const listeners = watches.get(folder) ?? new Set()
      // Set.add returns the set itself, so this line both registers the listener and stores a
      // newly made set.
      watches.set(folder, listeners.add(onChange))
      return { close: () => void listeners.delete(onChange) }
    },
  }
}
