/*
 * Carries out the Disk interface with Node's own file functions. Asking what stands at a path
 * turns failure into null, while reading, writing and listing let the error reach the caller.
 * Writing, appending and renaming make the missing parent folders first. Open handles and watchers
 * belong to the caller, who has to close them.
 */
import { createHash } from 'node:crypto'
import {
  createReadStream,
  lstatSync,
  mkdirSync,
  readFileSync,
  type Stats,
  statSync,
  watch,
  writeFileSync,
} from 'node:fs'
import { appendFile, mkdir, open, readdir, readFile, realpath, rename, rm, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import type { Disk, DiskEntry } from '../machine.ts'

type Kind = Pick<Stats, 'isDirectory' | 'isSymbolicLink'>
/**
 * Whatever is neither a folder nor a link counts as a file, sockets and pipes included.
 */
const kindOf = (entry: Kind) => (entry.isDirectory() ? 'dir' : entry.isSymbolicLink() ? 'symlink' : 'file')

/** A link into nowhere, a folder that nobody may read, a file in the place of a folder: nothing is there. */
function found(read: () => Stats | undefined): DiskEntry | null {
  try {
    const entry = read()
    // A missing path arrives here as undefined, without a throw; other failures, such as a denied
    // folder, end in the catch.
    return entry ? { kind: kindOf(entry), size: entry.size, mtimeMs: entry.mtimeMs } : null
  } catch {
    return null
  }
}
const makeFolderOf = (path: string) => mkdir(dirname(path), { recursive: true })

export const nodeDisk: Disk = {
  stat: (path) => found(() => statSync(path, { throwIfNoEntry: false })),
  lstat: (path) => found(() => lstatSync(path, { throwIfNoEntry: false })),
  realPath: (path) => realpath(path).catch(() => null),
  list: async (folder) =>
    (await readdir(folder, { withFileTypes: true })).map((entry) => ({ name: entry.name, kind: kindOf(entry) })),
  makeFolder: (path) => void mkdirSync(path, { recursive: true }),
  read: (path) => readFile(path),
  readNow: (path) => readFileSync(path),
  async write(path, content) {
    await makeFolderOf(path)
    await writeFile(path, content)
  },
  writeNow(path, content, isSecret = false) {
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, content, isSecret ? { mode: 0o600 } : {})
  },
  async append(path, content) {
    await makeFolderOf(path)
    await appendFile(path, content)
  },
  async rename(from, to) {
    await makeFolderOf(to)
    await rename(from, to)
  },
  remove: (path) => rm(path, { force: true }),
  async digest(path) {
    const hash = createHash('sha256')
    // Hashing part by part keeps a large file from being held in memory whole.
    for await (const part of createReadStream(path)) hash.update(part)
    return hash.digest('hex')
  },
  async open(path) {
    const handle = await open(path)
    return {
      async read(at, length) {
        // Near the end fewer bytes come than were asked for: 20 bytes at 90 of a 100-byte file
        // give 10, hence the cut.
        const { buffer, bytesRead } = await handle.read(new Uint8Array(length), 0, length, at)
        return buffer.subarray(0, bytesRead)
      },
      close: () => handle.close(),
    }
  },
  watch(folder, onChange) {
    const watcher = watch(folder, onChange)
    // An 'error' event without a listener would be thrown and could end the process.
    watcher.on('error', () => watcher.close())
    return watcher
  },
}
