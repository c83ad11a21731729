import { decodeBase64 } from 'tamber-shared/base64'
import { asRecord, parseJson, readInteger, readName, readNumber } from '@/lib/read-record'
import { createSerialQueue } from '@/lib/serial-queue'
import { randomUuid } from '@/platform/crypto'
import { files } from '@/platform/files'
import { readMediaSource } from './media-source'
import { extOfMime } from './remote-file-names'
import type { LocalMediaCopy } from './resolved-remote-media'

const INDEX = 'index.json'

interface Entry {
  name: string
  mimeType: string
  size: number
  lastUsedAt: number
}
export type RemoteMediaDiskCache = ReturnType<typeof createRemoteMediaDiskCache>

const hash = (text: string, start: number) => {
  let value = start
  for (let at = 0; at < text.length; at++) value = Math.imul(value ^ text.charCodeAt(at), 16_777_619) >>> 0
  return value
}
/** Names a medium by an address that stays the same, whatever its download address is. */
export function cacheKeyOf(text: string): string {
  const basis = 2_166_136_261
  const first = hash(text, basis)
  const hex = (value: number, digits: number) => value.toString(16).padStart(digits, '0')
  return hex(first, 8) + hex(hash(text, first || basis), 8) + hex(text.length % 255, 2)
}

function readEntry(value: unknown): Entry | null {
  const record = asRecord(value)
  const name = readName(record?.name)
  const mimeType = readName(record?.mimeType)
  const size = readInteger(record?.size, 0)
  const lastUsedAt = readNumber(record?.lastUsedAt)
  if (!name || !/^[0-9a-f]{18}\.[a-z0-9]+$/.test(name) || !mimeType || size === null || lastUsedAt === null) return null
  return { name, mimeType, size, lastUsedAt }
}

/** Copies of computers' media in a folder of their own. When they take more than `maxBytes`, what was used last stays. */
export function createRemoteMediaDiskCache(folder: string, { maxBytes, now = Date.now }: CacheOptions) {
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

  async function evict(entries: Map<string, Entry>): Promise<void> {
    let bytes = 0
    for (const { size } of entries.values()) bytes += size
    for (const [key, { name, size }] of [...entries].sort(([, a], [, b]) => a.lastUsedAt - b.lastUsedAt)) {
      if (bytes <= maxBytes) return
      if (users.has(key)) continue
      entries.delete(key)
      await files.remove(folder + name)
      bytes -= size
    }
  }

  /** The file is written beside and takes its place whole. Whatever goes wrong, the older copy stays. */
  async function keep(url: string, mimeType: string, write: (path: string) => Promise<void>, expected?: number) {
    const beside = `${folder}${randomUuid()}.tmp`
    try {
      await inOrder(load)
      await write(beside)
      const size = (await files.info(beside))?.size ?? 0
      if (size === 0 || size > maxBytes || (expected !== undefined && size !== expected)) return false
      return await inOrder(async () => {
        if (isCleared) return false
        const entries = await load()
        const key = cacheKeyOf(url)
        const name = `${key}.${extOfMime(mimeType)}`
        const previous = entries.get(key)
        await files.rename(beside, folder + name)
        if (previous && previous.name !== name) await files.remove(folder + previous.name)
        entries.set(key, { name, mimeType, size, lastUsedAt: now() })
        await evict(entries)
        await files.replaceText(folder + INDEX, JSON.stringify({ version: 1, entries: Object.fromEntries(entries) }))
        return entries.has(key)
      })
    } catch {
      return false
    } finally {
      await files.remove(beside).catch(() => undefined)
    }
  }

  return {
    lookup: (url: string): Promise<LocalMediaCopy | null> =>
      inOrder(async () => {
        const entries = await load()
        const key = cacheKeyOf(url)
        const entry = isCleared ? undefined : entries.get(key)
        if (!entry) return null
        const uri = folder + entry.name
        if ((await files.info(uri))?.size !== entry.size) {
          // The system takes cache files as it likes.
          entries.delete(key)
          return null
        }
        entry.lastUsedAt = now()
        return { uri, mimeType: entry.mimeType, size: entry.size }
      }),

    /** Brings the medium here from an address that a viewer can load. False: it was not kept. */
    store(url: string, source: string, mimeType: string, size?: number): Promise<boolean> {
      const write = async (path: string) =>
        source.startsWith('file:') ? files.copy(source, path) : files.writeBytes(path, await readMediaSource(source))
      return keep(url, mimeType, write, size)
    },
    async storeBytes(url: string, base64: string, mimeType: string): Promise<boolean> {
      const bytes = decodeBase64(base64)
      return bytes !== null && keep(url, mimeType, (path) => files.writeBytes(path, bytes))
    },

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
      return inOrder(() => files.remove(folder))
    },
  }
}

interface CacheOptions {
  maxBytes: number
  now?: () => number
}
