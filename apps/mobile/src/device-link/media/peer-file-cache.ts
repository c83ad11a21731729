import { encodeBase64Url } from 'tamber-shared/base64url'
import { LruCache } from '@/lib/lru-cache'
import { randomUuid, sha256 } from '@/platform/device/crypto'
import { files } from '@/platform/files/files'
import { assertRoomFor, copyRemoteFile } from './copy-remote-file'
import type { FileProgress, PeerFileDescription } from './peer-hooks'
import { clearPeerMedia, peerMediaUri, recordPeerMedia } from './peer-media'
import { type RemoteMediaResult, validFileVersion } from './remote-media'
import { createRemoteMediaDiskCache, type RemoteMediaDiskCache } from './remote-media-disk-cache'

const MAX_BYTES = 1_073_741_824
const MAX_ENTRIES = 500
const MAX_INLINE_BYTES = 16_777_216

type IsCurrent = () => boolean

const nameOf = (...parts: string[]) => encodeBase64Url(sha256(new TextEncoder().encode(JSON.stringify(parts))))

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
  private readonly kept: RemoteMediaDiskCache
  private readonly inline = new LruCache<string, RemoteMediaResult>({
    maxBytes: MAX_INLINE_BYTES,
    sizeOf: ({ inlineBase64 = '' }) => inlineBase64.length,
  })

  constructor(scope: string) {
    const limits = { maxBytes: MAX_BYTES, maxEntries: MAX_ENTRIES }
    this.kept = createRemoteMediaDiskCache(`${keptFolder}${nameOf(scope)}/`, limits)
  }

  /** A copy of exactly this version. */
  async read(device: string, url: string, file: PeerFileDescription | undefined, isCurrent: IsCurrent) {
    return file?.version ? this.take(nameOf(device, url), isCurrent, file.version) : null
  }
  /** Whatever copy there is: the caller finds out whether it is still the newest. */
  readLatest(device: string, url: string, isCurrent: IsCurrent) {
    return this.take(nameOf(device, url), isCurrent)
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
    this.inline.delete(nameOf(device, url))
    return this.kept.remove(nameOf(device, url))
  }

  /** Makes room for a file that is about to come. */
  prune(device: string, url: string, size: number): Promise<void> {
    return this.kept.makeRoom(nameOf(device, url), size)
  }

  /** Keeps a copy of the staged file. */
  async store(device: string, url: string, result: RemoteMediaResult): Promise<void> {
    const uri = peerMediaUri(result)
    const { size, mimeType, version } = result
    if (uri && mimeType && validFileVersion(version))
      await this.kept.store(nameOf(device, url), uri, mimeType, size, version)
  }

  /** Fetches the object that the computer uploaded, keeps it and stages a copy. */
  async download(
    device: string,
    url: string,
    result: RemoteMediaResult,
    getUrl: string,
    isCurrent: IsCurrent,
    signal?: AbortSignal,
    onProgress?: FileProgress,
  ): Promise<RemoteMediaResult | null> {
    const path = await newStagedPath()
    await assertRoomFor(result.size ?? 0)
    await copyRemoteFile(getUrl, path, { signal, maxBytes: result.size, onProgress })
    if ((await files.info(path))?.size !== result.size || !isCurrent()) {
      await files.remove(path)
      return null
    }
    const { mimeType, size, version, ossKey } = result
    const staged = await stageFile(path, { mimeType, size, version, ossKey })
    if (staged) await this.store(device, url, staged)
    return staged
  }

  private async take(name: string, isCurrent: IsCurrent, version?: string): Promise<RemoteMediaResult | null> {
    const copy = await this.kept.lookup(name, version)
    if (!copy || !isCurrent()) return null
    const release = this.kept.protect(name)
    try {
      // A copy of its own: the user of one read may release it while another still shows it.
      const path = await newStagedPath()
      await files.copy(copy.uri, path)
      const { mimeType, size } = copy
      return await stageFile(path, { mimeType, size, version: copy.version, ossKey: '' })
    } finally {
      release()
    }
  }

  clear(): Promise<void> {
    this.inline.clear()
    return this.kept.clear()
  }
}

const opened = new Map<string, PeerFileCache>()

/** One for each scope, which is the JSON text of [realm, account id]. */
export async function createPeerFileCache(scope: string): Promise<PeerFileCache> {
  const cache = opened.get(scope) ?? new PeerFileCache(scope)
  opened.set(scope, cache)
  return cache
}

/** Nothing that computers have sent stays behind when somebody signs out, nor what is still on its way. */
export async function clearPeerFileCaches(): Promise<void> {
  const caches = [...opened.values()]
  opened.clear()
  clearPeerMedia()
  await Promise.all(caches.map((cache) => cache.clear()))
  await Promise.all([keptFolder, stagedFolder].map(files.remove))
}
