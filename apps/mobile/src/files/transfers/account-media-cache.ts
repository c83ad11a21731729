/*
 * Keeps one open disk cache for each account key, in a folder named by a digest of that key.
 */
import { digestOf } from 'tamber-shared/digest'
import { createRemoteMediaDiskCache, type RemoteMediaDiskCache } from '@/device-link/media/remote-media-disk-cache'
import { files } from '@/platform/files/files'

/**
 * 256 MiB, for each account by itself.
 */
const MAX_BYTES = 268_435_456

/**
 * Each cache has its own index and queue, so two over one folder would overwrite each other's
 * entries.
 */
const opened = new Map<string, RemoteMediaDiskCache>()

/** What an account has seen of its computers' media; null when nobody is signed in. */
export function accountMediaCache(accountKey: string): RemoteMediaDiskCache | null {
  if (!accountKey) return null
  const known = opened.get(accountKey)
  if (known) return known
  const folder = `${files.cacheDirectory}remote-media/files-${digestOf(accountKey)}/`
  const cache = createRemoteMediaDiskCache(folder, { maxBytes: MAX_BYTES })
  opened.set(accountKey, cache)
  return cache
}

export async function clearAccountMediaCache(accountKey: string): Promise<void> {
  await accountMediaCache(accountKey)?.clear()
  // A cleared cache stores nothing more, so the next request must make a new one.
  opened.delete(accountKey)
}
