import { openRecordStore, settled } from '../storage/indexed-db.web'
import type { Files } from './files-types'
import { createGrowingFile, removeAbandonedFiles } from './growing-file.web'

/** Content in one piece, which the browser keeps on disk and reads by range. */
interface StoredFile {
  content: Blob
  modifiedAt: number
}

/** Whole files under their paths; a folder is there as soon as something lies below it. */
const records = openRecordStore('zephyn.files')
/** The addresses that the browser has made for files. */
const shown = new Map<string, Promise<string>>()

const below = (path: string) => {
  const prefix = `${path.replace(/\/+$/, '')}/`
  return { prefix, range: IDBKeyRange.bound(prefix, `${prefix}\uffff`) }
}
const fileOf = (content: Blob) => ({ content, modifiedAt: Date.now() }) satisfies StoredFile

/** Stays on the disk until somebody reads it. Also what was just picked, which has an address that the browser made up. */
export async function contentOfFile(path: string): Promise<Blob> {
  if (path.startsWith('blob:')) return (await fetch(path)).blob()
  const file = await records.get<StoredFile>(path)
  if (!file) throw new Error(`No such file: ${path}`)
  return file.content
}
function forgetShown(path: string): void {
  shown.get(path)?.then(URL.revokeObjectURL, () => undefined)
  shown.delete(path)
}
async function write(path: string, content: Blob): Promise<void> {
  await records.put(path, fileOf(content))
  forgetShown(path)
}

export const files: Files = {
  documentDirectory: 'file:///documents/',
  cacheDirectory: 'file:///cache/',
  readText: async (path) => (await contentOfFile(path)).text(),
  async readBytes(path, range) {
    const content = await contentOfFile(path)
    const wanted = range ? content.slice(range.offset, range.offset + range.length) : content
    return new Uint8Array(await wanted.arrayBuffer())
  },
  writeText: (path, text) => write(path, new Blob([text])),
  writeBytes: (path, bytes) => write(path, new Blob([new Uint8Array(bytes)])),
  async appendText(path, text) {
    const before = await records.get<StoredFile>(path)
    await write(path, new Blob([...(before ? [before.content] : []), text]))
  },
  async openWriter(path) {
    const growing = createGrowingFile()
    return {
      write: growing.write,
      async close() {
        try {
          await write(path, await growing.finish())
        } finally {
          await growing.dispose().catch(() => undefined)
        }
      },
    }
  },
  // One transaction holds the whole file: it is there or it is not.
  replaceText: (path, text) => write(path, new Blob([text])),
  async rename(from, to) {
    const { prefix, range } = below(from)
    const target = to.replace(/\/+$/, '')
    let moved: string[] = []
    await records.change(async (store) => {
      const inside = (await settled(store.getAllKeys(range))) as string[]
      moved = (await settled(store.count(from))) > 0 ? [from, ...inside] : inside
      if (moved.length === 0) throw new Error(`No such file: ${from}`)
      for (const path of moved) {
        const file = await settled<StoredFile>(store.get(path))
        store.delete(path)
        store.put(file, path === from ? to : `${target}/${path.slice(prefix.length)}`)
      }
    })
    for (const path of [...moved, to]) forgetShown(path)
  },
  copy: async (from, to) => write(to, await contentOfFile(from)),
  async remove(path) {
    if (path.startsWith('blob:')) return URL.revokeObjectURL(path)
    const paths = [path, ...(await records.keys(below(path).range))]
    await records.delete(paths)
    for (const removed of paths) forgetShown(removed)
    if (path.endsWith('/')) await removeAbandonedFiles().catch(() => undefined)
  },
  async makeDirectory() {},
  async list(path) {
    const { prefix, range } = below(path)
    return [...new Set((await records.keys(range)).map((key) => key.slice(prefix.length).split('/')[0] as string))]
  },
  async info(path) {
    if (path.startsWith('blob:')) {
      const content = await contentOfFile(path).catch(() => null)
      return content && { size: content.size, modifiedAt: 0, isDirectory: false }
    }
    const file = await records.get<StoredFile>(path)
    if (file) return { size: file.content.size, modifiedAt: file.modifiedAt, isDirectory: false }
    const inside = await records.keys(below(path).range)
    return inside.length > 0 ? { size: 0, modifiedAt: 0, isDirectory: true } : null
  },
  async freeBytes() {
    const { quota = 0, usage = 0 } = await navigator.storage.estimate()
    return Math.max(0, quota - usage)
  },
}

/** The address under which an image view can show the file; good until the file changes. */
export function addressOfFile(path: string): Promise<string> {
  const known = shown.get(path)
  if (known) return known
  const address = contentOfFile(path).then(URL.createObjectURL)
  shown.set(path, address)
  address.catch(() => shown.get(path) === address && shown.delete(path))
  return address
}
