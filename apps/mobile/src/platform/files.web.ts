/*
 * Plays a file system on a record store in IndexedDB, with one record for each file. Folders have
 * no records: `below` turns a path into the range of keys under it, and `rename`, `remove`, `list`
 * and `info` find a folder's content by that range.
 */
import type { Files } from './files-types'
import { openRecordStore } from './indexed-db.web'

interface StoredFile {
  bytes: Uint8Array<ArrayBuffer>
  modifiedAt: number
}

/** Whole files under their paths; a folder is there as soon as something lies below it. */
const records = openRecordStore('zephyn.files')

/**
 * The slash at the end keeps neighbours out: "/a" covers "/a/b" but not "/ab".
 */
const below = (path: string) => {
  const prefix = `${path.replace(/\/+$/, '')}/`
  return { prefix, range: IDBKeyRange.bound(prefix, `${prefix}\uffff`) }
}

async function read(path: string): Promise<StoredFile> {
  const file = await records.get<StoredFile>(path)
  if (!file) throw new Error(`No such file: ${path}`)
  return file
}
/**
 * Storing a view would store the whole buffer behind it, so its own bytes are copied first.
 */
const write = (path: string, bytes: Uint8Array) =>
  records.put(path, { bytes: new Uint8Array(bytes), modifiedAt: Date.now() } satisfies StoredFile)

export const files: Files = {
  documentDirectory: 'file:///documents/',
  cacheDirectory: 'file:///cache/',
  readText: async (path) => new TextDecoder().decode((await read(path)).bytes),
  async readBytes(path, range) {
    const { bytes } = await read(path)
    // `slice` stops at the end of the file: offset 8 and length 5 give 2 bytes of a file of 10.
    return range ? bytes.slice(range.offset, range.offset + range.length) : bytes
  },
  writeText: (path, text) => write(path, new TextEncoder().encode(text)),
  writeBytes: write,
  // Reads, joins and stores the whole file again, so each append costs as much as the file is
  // long. A missing file counts as empty.
  async appendBytes(path, bytes) {
    const old = (await records.get<StoredFile>(path))?.bytes ?? new Uint8Array()
    const joined = new Uint8Array(old.length + bytes.length)
    joined.set(old)
    joined.set(bytes, old.length)
    await write(path, joined)
  },
  // One transaction holds the whole file: it is there or it is not.
  replaceText: (path, text) => write(path, new TextEncoder().encode(text)),
  // Moves a single file, or else everything below the path: from "/a" to "/b", "/a/x/y" becomes
  // "/b/x/y". The old records go last, so a copy that fails leaves them in place.
  async rename(from, to) {
    const { prefix, range } = below(from)
    const paths = (await records.get(from)) ? [from] : await records.keys(range)
    for (const path of paths) {
      await records.put(path === from ? to : `${to.replace(/\/+$/, '')}/${path.slice(prefix.length)}`, await read(path))
    }
    await records.delete(paths)
  },
  copy: async (from, to) => records.put(to, await read(from)),
  remove: async (path) => records.delete([path, ...(await records.keys(below(path).range))]),
  async makeDirectory() {},
  // Keeps the first name below the folder, once: "x/1" and "x/2" give a single "x".
  async list(path) {
    const { prefix, range } = below(path)
    return [...new Set((await records.keys(range)).map((key) => key.slice(prefix.length).split('/')[0] as string))]
  },
  // A path without a record is a folder if something lies below it, and null otherwise, even after
  // `makeDirectory`.
  async info(path) {
    const file = await records.get<StoredFile>(path)
    if (file) return { size: file.bytes.length, modifiedAt: file.modifiedAt, isDirectory: false }
    const inside = await records.keys(below(path).range)
    return inside.length > 0 ? { size: 0, modifiedAt: 0, isDirectory: true } : null
  },
  // Figures that the browser leaves out count as 0, and the result does not fall below 0.
  async freeBytes() {
    const { quota = 0, usage = 0 } = await navigator.storage.estimate()
    return Math.max(0, quota - usage)
  },
}
