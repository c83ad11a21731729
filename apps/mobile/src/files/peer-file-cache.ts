import { encodeBase64Url } from 'tamber-shared/base64url'
import { FILE_PEER_MAX_BYTES } from 'tamber-shared/file-peer-messages'
import { LruCache } from '@/lib/lru-cache'
import { asRecord, parseJson, readFitting, readInteger, readName } from '@/lib/read-record'
import { createSerialQueue } from '@/lib/serial-queue'
import { SingleFlight } from '@/lib/single-flight'
import { randomUuid, sha256 } from '@/platform/crypto'
import { files } from '@/platform/files'
import { httpRequest } from '@/platform/http'
import type { PeerFileDescription } from './peer-hooks'
import { peerMediaUri, recordPeerMedia } from './peer-media'
import { type RemoteMediaResult, validFileVersion } from './remote-media'

const MAX_BYTES = 1_073_741_824
const MAX_ENTRIES = 500
const MAX_INLINE_BYTES = 16_777_216
const DOWNLOAD_MS = 600_000

type IsCurrent = () => boolean
interface Entry {
  key: string
  version: string
  mimeType: string
  size: number
}

const nameOf = (...parts: string[]) => encodeBase64Url(sha256(new TextEncoder().encode(JSON.stringify(parts))))

function readEntry(value: unknown): Entry | null {
  const record = asRecord(value)
  const key = readName(record?.key, 64)
  const mimeType = readName(record?.mimeType, 256)
  const size = readInteger(record?.size, 0, FILE_PEER_MAX_BYTES)
  if (!record || !key || !mimeType || size === null || !validFileVersion(record.version)) return null
  return { key, version: record.version, mimeType, size }
}

const keptFolder = `${files.cacheDirectory}peer-files/`
const stagedFolder = `${files.cacheDirectory}peer-staged/`
let leftovers: Promise<void> | null = null

/** Where files lie that a viewer uses for a moment. Those of an app that was killed go first: nobody knows them now. */
export async function newStagedPath(): Promise<string> {
  leftovers ??= files.remove(stagedFolder).catch(() => undefined)
  await leftovers
  return stagedFolder + randomUuid()
}

/** Stages the file under the path, or removes it when there is no room. */
export async function stageFile(path: string, result: RemoteMediaResult): Promise<RemoteMediaResult | null> {
  if (recordPeerMedia(result, path, () => files.remove(path))) return result
  await files.remove(path)
  return null
}

/** Files of an account's computers that are kept on the phone: one copy of each, what was used last. */
export class PeerFileCache {
  private readonly folder: string
  private readonly queue = createSerialQueue()
  /** By age of their last use, oldest first. */
  private entries: Map<string, Entry> | null = null
  private readonly inline = new LruCache<string, RemoteMediaResult>({
    maxBytes: MAX_INLINE_BYTES,
    sizeOf: ({ inlineBase64 = '' }) => inlineBase64.length,
  })

  constructor(scope: string) {
    this.folder = `${keptFolder}${nameOf(scope)}/`
  }

  /** A copy of exactly this version. */
  read(device: string, url: string, file: PeerFileDescription | undefined, isCurrent: IsCurrent) {
    return this.take(device, url, isCurrent, ({ version }) => file !== undefined && version === file.version)
  }
  /** Whatever copy there is: the caller finds out whether it is still the newest. */
  readLatest(device: string, url: string, isCurrent: IsCurrent) {
    return this.take(device, url, isCurrent, () => true)
  }

  readInline(device: string, url: string, version: string): RemoteMediaResult | null {
    const known = this.inline.get(nameOf(device, url))
    return known?.version === version ? known : null
  }
  storeInline(device: string, url: string, result: RemoteMediaResult): void {
    if (result.inlineBase64 !== undefined && validFileVersion(result.version))
      this.inline.set(nameOf(device, url), result)
  }

  invalidate(device: string, url: string): Promise<void> {
    const key = nameOf(device, url)
    this.inline.delete(key)
    return this.queue(async () => {
      const entries = await this.load()
      if (entries.has(key)) await this.drop(entries, key)
    })
  }

  /** Makes room for a file that is about to come. */
  prune(device: string, url: string, size: number): Promise<void> {
    return this.queue(async () => this.makeRoom(await this.load(), nameOf(device, url), size))
  }

  /** Keeps a copy of the staged file. */
  store(device: string, url: string, result: RemoteMediaResult): Promise<void> {
    const uri = peerMediaUri(result)
    const { size, mimeType, version } = result
    if (!uri || size === undefined || size > MAX_BYTES || !mimeType || !validFileVersion(version))
      return Promise.resolve()
    const key = nameOf(device, url)
    return this.queue(async () => {
      const entries = await this.load()
      await this.makeRoom(entries, key, size)
      const beside = `${this.folder}${key}.new`
      await files.copy(uri, beside)
      await files.rename(beside, this.folder + key)
      entries.delete(key)
      entries.set(key, { key, version, mimeType, size })
      await this.save(entries)
    })
  }

  /** Fetches the object that the computer uploaded, keeps it and stages a copy. */
  async download(
    device: string,
    url: string,
    result: RemoteMediaResult,
    getUrl: string,
    isCurrent: IsCurrent,
    signal?: AbortSignal,
  ): Promise<RemoteMediaResult | null> {
    const response = await httpRequest(getUrl, { signal, timeoutMs: DOWNLOAD_MS })
    if (!response.ok || !isCurrent()) return null
    const bytes = new Uint8Array(await response.arrayBuffer())
    if (bytes.length !== result.size || !isCurrent()) return null
    const path = await newStagedPath()
    await files.writeBytes(path, bytes)
    const { mimeType, size, version, ossKey } = result
    const staged = await stageFile(path, { mimeType, size, version, ossKey })
    if (staged) await this.store(device, url, staged).catch(() => undefined)
    return staged
  }

  private take(device: string, url: string, isCurrent: IsCurrent, fits: (entry: Entry) => boolean) {
    return this.queue(async (): Promise<RemoteMediaResult | null> => {
      const entries = await this.load()
      const entry = entries.get(nameOf(device, url))
      if (!entry || !fits(entry) || !isCurrent()) return null
      const info = await files.info(this.folder + entry.key)
      if (info?.size !== entry.size) {
        // The system takes cache files as it likes.
        await this.drop(entries, entry.key)
        return null
      }
      // A copy of its own: the user of one read may release it while another still shows it.
      const path = await newStagedPath()
      await files.copy(this.folder + entry.key, path)
      entries.delete(entry.key)
      entries.set(entry.key, entry)
      const { mimeType, size, version } = entry
      return stageFile(path, { mimeType, size, version, ossKey: '' })
    })
  }

  private async load(): Promise<Map<string, Entry>> {
    if (this.entries) return this.entries
    const index = asRecord(parseJson(await files.readText(`${this.folder}index.json`).catch(() => '')))
    const known = index?.v === 1 ? readFitting(index.entries, readEntry, MAX_ENTRIES) : []
    this.entries = new Map(known.map((entry) => [entry.key, entry]))
    return this.entries
  }
  private save(entries: Map<string, Entry>): Promise<void> {
    return files.replaceText(`${this.folder}index.json`, JSON.stringify({ v: 1, entries: [...entries.values()] }))
  }
  private async drop(entries: Map<string, Entry>, key: string): Promise<void> {
    entries.delete(key)
    await this.save(entries)
    await files.remove(this.folder + key)
  }
  private async makeRoom(entries: Map<string, Entry>, coming: string, size: number): Promise<void> {
    let bytes = size
    for (const { key, size: kept } of entries.values()) if (key !== coming) bytes += kept
    for (const { key, size: kept } of [...entries.values()]) {
      if (bytes <= MAX_BYTES && entries.size < MAX_ENTRIES) return
      if (key === coming) continue
      await this.drop(entries, key)
      bytes -= kept
    }
  }
}

const opened = new Map<string, PeerFileCache>()
const opening = new SingleFlight<string, PeerFileCache>()

/** One for each scope, which is the JSON text of [realm, account id]. */
export function createPeerFileCache(scope: string): Promise<PeerFileCache> {
  return opening.run(scope, async () => {
    const cache = opened.get(scope) ?? new PeerFileCache(scope)
    opened.set(scope, cache)
    return cache
  })
}

/** Nothing that computers have sent stays behind when somebody signs out. */
export async function clearPeerFileCaches(): Promise<void> {
  opened.clear()
  await files.remove(keptFolder)
}
