/*
 * Implements `Files` on the real file system of Node. The root folder is chosen once, when the
 * module loads, and both public directories are made below it at that moment. Every path passes
 * through `local`, and the writing methods go through `writable`, which makes the parent folders
 * first.
 */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import {
  appendFile,
  copyFile,
  mkdir,
  open,
  readdir,
  readFile,
  rename,
  rm,
  stat,
  statfs,
  writeFile,
} from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import type { Files } from './files-types'

/** Real files: below `ZEPHYN_STATE_DIR` when a test wants to find them again, else in a folder that goes with the process. */
function rootFolder(): string {
  const kept = process.env.ZEPHYN_STATE_DIR
  if (kept) return kept
  const folder = mkdtempSync(join(tmpdir(), 'zephyn-files-'))
  // An `exit` handler can't wait for promises, so the removal is synchronous.
  process.once('exit', () => rmSync(folder, { recursive: true, force: true }))
  return folder
}
const root = rootFolder()
/**
 * The closing slash lets callers append a file name directly to the address.
 */
const folderUri = (name: string) => {
  mkdirSync(join(root, name), { recursive: true })
  return `${pathToFileURL(join(root, name)).href}/`
}
/**
 * Takes `file:` URIs and plain paths alike.
 */
const local = (path: string) => (path.startsWith('file:') ? fileURLToPath(path) : path)
async function writable(path: string): Promise<string> {
  const target = local(path)
  await mkdir(dirname(target), { recursive: true })
  return target
}

export const files: Files = {
  documentDirectory: folderUri('documents'),
  cacheDirectory: folderUri('cache'),
  readText: (path) => readFile(local(path), 'utf8'),
  async readBytes(path, range) {
    if (!range) return new Uint8Array(await readFile(local(path)))
    const handle = await open(local(path))
    try {
      const bytes = new Uint8Array(range.length)
      // Near the end fewer bytes come than were asked for: 5 bytes from offset 8 of a 10-byte file
      // give 2, and the slice drops the zeros behind them.
      const { bytesRead } = await handle.read(bytes, 0, range.length, range.offset)
      return bytes.slice(0, bytesRead)
    } finally {
      await handle.close()
    }
  },
  writeText: async (path, text) => writeFile(await writable(path), text),
  writeBytes: async (path, bytes) => writeFile(await writable(path), bytes),
  appendText: async (path, text) => appendFile(await writable(path), text),
  async openWriter(path) {
    // The flag `w` empties a file that is already there.
    const handle = await open(await writable(path), 'w')
    // On an open handle `writeFile` goes on from the current position, so the pieces follow each
    // other.
    return { write: async (bytes) => void (await handle.writeFile(bytes)), close: () => handle.close() }
  },
  async replaceText(path, text) {
    const target = await writable(path)
    // In the same folder, so the rename stays within one file system.
    await writeFile(`${target}.new`, text)
    await rename(`${target}.new`, target)
  },
  rename: async (from, to) => rename(local(from), await writable(to)),
  copy: async (from, to) => copyFile(local(from), await writable(to)),
  remove: (path) => rm(local(path), { recursive: true, force: true }),
  makeDirectory: async (path) => void (await mkdir(local(path), { recursive: true })),
  // Any failure to read gives an empty list, also when the path is a file.
  list: (path) => readdir(local(path)).catch(() => []),
  async info(path) {
    const entry = await stat(local(path)).catch(() => null)
    return entry && { size: entry.size, modifiedAt: entry.mtimeMs, isDirectory: entry.isDirectory() }
  },
  async freeBytes() {
    // Free blocks times block size: 1000 blocks of 4096 bytes are 4,096,000 bytes.
    const { bavail, bsize } = await statfs(root)
    return bavail * bsize
  },
}
