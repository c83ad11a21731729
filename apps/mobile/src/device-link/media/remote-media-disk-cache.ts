import { decodeBase64 } from 'tamber-shared/base64'
import { fnv1a } from 'tamber-shared/fnv1a'
import { extOfMime } from '@/labels/remote-file-names'
import { asRecord, parseJson, readInteger, readName, readNumber } from '@/lib/read-record'
import { createSerialQueue } from '@/lib/serial-queue'
import { randomUuid } from '@/platform/device/crypto'
import { files } from '@/platform/files/files'
import { copyRemoteFile } from './copy-remote-file'
import { validFileVersion } from './remote-media'
import type { LocalMediaCopy } from './resolved-remote-media'

const INDEX = 'index.json'
const NAME = /^[0-9a-f]{18}(?:-[0-9a-f]{64})?\.[a-z0-9]+$/

interface Entry {
  name: string
  mimeType: string
  size: number
  lastUsedAt: number
  version?: string
}
export type RemoteMediaDiskCache = ReturnType<typeof createRemoteMediaDiskCache>

/** Names a medium by an address that stays the same, whatever its download address is. */
export function cacheKeyOf(text: string): string {
  const first = fnv1a(text)
  const hex = (value: number, digits: number) => value.toString(16).padStart(digits, '0')
  return hex(first, 8) + hex(fnv1a(text, first || undefined), 8) + hex(text.length % 255, 2)
}

function readEntry(value: unknown): Entry | null {
  const record = asRecord(value)
  const name = readName(record?.name)
  const mimeType = readName(record?.mimeType)
  const size = readInteger(record?.size, 0)
  const lastUsedAt = readNumber(record?.lastUsedAt)
  const version = record?.version
  if (!name || !NAME.test(name) || !mimeType || size === null || lastUsedAt === null) return null
  if (version !== undefined && !validFileVersion(version)) return null
  return { name, mimeType, size, lastUsedAt, ...(version && { version }) }
}

/** Copies of computers' files in a folder of their own. When they become too many, what was used last stays. */
export function createRemoteMediaDiskCache(folder: string, options: CacheOptions) {
  const { maxBytes, maxEntries = Number.POSITIVE_INFINITY, now = Date.now } = options
  const inOrder = createSerialQueue()
  const users = new Map<string, number>()
  let index: Map<string, Entry> | null = null
  let isCleared = false

  async function load(): Promise<Map<string, Entry>> {
    if (index) return index
    const stored = asRecord(parseJson(await files.readText(folder + INDEX).catch(() => '')))
    const known = new Map<string, Entry>()
    for (const [key, value] of Object.entries((stored?.version === 1 && asRecord(stored.entries)) || {})) {
      const entry = readEntry(value)
      if (entry) known.set(key, entry)
    }
    const named = new Set([INDEX, ...[...known.values()].map(({ name }) => name)])
    // A write that ended with the app left its file without an entry.
    for (const name of await files.list(folder)) if (!named.has(name)) await files.remove(folder + name)
    index = known
    return known
  }

  const save = (entries: Map<string, Entry>) =>
    files.replaceText(folder + INDEX, JSON.stringify({ version: 1, entries: Object.fromEntries(entries) }))

  /** Leaves room for the file that is about to take the place of `coming`. */
  async function evict(entries: Map<string, Entry>, coming?: { key: string; size: number }): Promise<void> {
    const others = [...entries].filter(([key]) => key !== coming?.key)
    let count = others.length + (coming ? 1 : 0)
    let bytes = others.reduce((sum, [, { size }]) => sum + size, coming?.size ?? 0)
    for (const [key, { name, size }] of others.sort(([, a], [, b]) => a.lastUsedAt - b.lastUsedAt)) {
      if (bytes <= maxBytes && count <= maxEntries) return
      if (users.has(key)) continue
      entries.delete(key)
      await files.remove(folder + name)
      bytes -= size
      count -= 1
    }
  }

  /** The file is written beside and takes its place whole. Whatever goes wrong, the older copy stays. */
  async function keep({ url, mimeType, size: expected, version }: Copy, write: (path: string) => Promise<void>) {
    if (isCleared || (expected !== undefined && expected > maxBytes)) return false
    const beside = `${folder}${randomUuid()}.tmp`
    try {
      await inOrder(load)
      await write(beside)
      const size = (await files.info(beside))?.size ?? 0
      const isWhole = expected === undefined ? size > 0 : size === expected
      if (!isWhole || size > maxBytes) return false
      return await inOrder(async () => {
        if (isCleared) return false
        const entries = await load()
        const key = cacheKeyOf(url)
        const name = `${key}${version ? `-${version}` : ''}.${extOfMime(mimeType)}`
        const previous = entries.get(key)
        await files.rename(beside, folder + name)
        if (previous && previous.name !== name) await files.remove(folder + previous.name)
        entries.set(key, { name, mimeType, size, lastUsedAt: now(), ...(version && { version }) })
        await evict(entries)
        await save(entries)
        return entries.has(key)
      })
    } catch {
      return false
    } finally {
      await files.remove(beside).catch(() => undefined)
    }
  }

  return {
    /** The copy of exactly this version, or whatever copy there is. */
    lookup: (url: string, version?: string): Promise<LocalMediaCopy | null> =>
      inOrder(async () => {
        const entries = await load()
        const key = cacheKeyOf(url)
        const entry = entries.get(key)
        if (!entry || (version !== undefined && version !== entry.version)) return null
        const uri = folder + entry.name
        if ((await files.info(uri))?.size !== entry.size) {
          // The system takes cache files as it likes.
          entries.delete(key)
          return null
        }
        entry.lastUsedAt = now()
        return { uri, mimeType: entry.mimeType, size: entry.size, version: entry.version }
      }),

    /** Brings the medium here from an address that a viewer can load. False: it was not kept. */
    store(url: string, source: string, mimeType: string, size?: number, version?: string): Promise<boolean> {
      return keep({ url, mimeType, size, version }, (path) =>
        copyRemoteFile(source, path, { maxBytes: size ?? maxBytes }),
      )
    },
    /** For what nobody but the writer can make, such as a decrypted file. */
    write: (url: string, mimeType: string, size: number, write: (path: string) => Promise<void>): Promise<boolean> =>
      keep({ url, mimeType, size }, write),
    async storeBytes(url: string, base64: string, mimeType: string): Promise<boolean> {
      const bytes = decodeBase64(base64)
      return bytes !== null && keep({ url, mimeType }, (path) => files.writeBytes(path, bytes))
    },

    /** Removes what was used least, so that a file of that size will find room. */
    makeRoom: (url: string, size: number): Promise<void> =>
      inOrder(async () => {
        if (size > maxBytes) return
        const entries = await load()
        const before = entries.size
        await evict(entries, { key: cacheKeyOf(url), size })
        if (entries.size !== before) await save(entries)
      }),

    remove: (url: string): Promise<void> =>
      inOrder(async () => {
        const entries = await load()
        const entry = entries.get(cacheKeyOf(url))
        if (!entry) return
        entries.delete(cacheKeyOf(url))
        await save(entries)
        await files.remove(folder + entry.name)
      }),

    /** The file stays until the returned function is called. */
    protect(url: string): () => void {
      const key = cacheKeyOf(url)
      users.set(key, (users.get(key) ?? 0) + 1)
      let isReleased = false
      return () => {
        if (isReleased) return
        isReleased = true
        const left = (users.get(key) ?? 1) - 1
        if (left > 0) users.set(key, left)
        else users.delete(key)
      }
    },

    /** Removes everything. Nothing is kept here afterwards, also not what is still on its way. */
    clear(): Promise<void> {
      isCleared = true
      return inOrder(() => {
        index = new Map()
        return files.remove(folder)
      })
    },
  }
}

interface Copy {
  url: string
  mimeType: string
  /** Another size is a failure. */
  size?: number
  version?: string
}
interface CacheOptions {
  maxBytes: number
  maxEntries?: number
  now?: () => number
}
