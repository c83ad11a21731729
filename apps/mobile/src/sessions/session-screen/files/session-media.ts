import type { MediaObjects } from '@/device-link/media/media-objects'
import type { RemoteMediaDiskCache } from '@/device-link/media/remote-media-disk-cache'
import {
  localCopyResolvedMedia,
  REMOTE_MEDIA_NEVER_EXPIRES,
  type ResolvedRemoteMedia,
} from '@/device-link/media/resolved-remote-media'
import {
  type RemoteMediaRequest,
  type RemoteMediaResolveDeps,
  type RemoteMediaResolveOptions,
  resolveMobileRemoteMedia,
} from '@/files/transfers/resolve-remote-media'
import { createSlots } from '@/lib/slots'

const AT_ONCE = 3

interface SessionMediaDeps extends Pick<RemoteMediaResolveDeps, 'fetchRemoteMedia' | 'findLocalImage'> {
  deviceId: string
  /** Of the account that is signed in now. */
  openCache: () => RemoteMediaDiskCache | null
  objects: MediaObjects
}
export interface MediaReference extends RemoteMediaRequest {
  thumbnail?: boolean
}
export interface MediaListener {
  /** The medium is on the phone now: its first address may stop working. */
  onLocalCopy?: (copy: ResolvedRemoteMedia) => void
}

/** What the conversations of a computer show of its media. A picture that was seen once comes from the phone. */
export function createSessionMedia({ deviceId, openCache, objects, ...sources }: SessionMediaDeps) {
  const uploaded = new Set<string>()
  /** Copies that are still being made, by the object from which they are read. */
  const pendingStores = new Map<string, Promise<void>>()

  const inSlot = createSlots(AT_ONCE)
  /** A list that is scrolled asks for many at once: they wait their turn, and those that nobody wants any more go. */
  const resolve = (...wish: Parameters<typeof fetch>): Promise<ResolvedRemoteMedia> =>
    inSlot(async () => {
      wish[1]?.signal?.throwIfAborted()
      return fetch(...wish)
    })

  async function fetch(
    { kind, url, thumbnail }: MediaReference,
    options: Pick<RemoteMediaResolveOptions, 'signal' | 'skipCache'> = {},
    listener: MediaListener = {},
  ): Promise<ResolvedRemoteMedia> {
    const cache = openCache()
    // Two computers may have different files under one path.
    const mediaKey = JSON.stringify([deviceId, url])
    const entryKey = thumbnail ? `thumb\0${mediaKey}` : mediaKey
    const find = (key: string) => cache?.lookup(key).catch(() => null) ?? null

    if (kind === 'image' && !options.skipCache) {
      const copy = (await find(entryKey)) ?? (thumbnail ? await find(mediaKey) : null)
      const known = localCopyResolvedMedia({ ossKey: '' }, copy)
      if (known) return known
    }

    const keeper = (failure: string) => async (media: ResolvedRemoteMedia) => {
      const isStored = await cache?.store(mediaKey, media.url, media.mimeType, media.size)
      const copy = isStored ? await find(mediaKey) : null
      if (!copy) throw new Error(failure)
      return { ...media, url: copy.uri, expiresAt: REMOTE_MEDIA_NEVER_EXPIRES }
    }
    const keepVideo = keeper('VIDEO_CACHE_FAILED')
    const resolved = await resolveMobileRemoteMedia(
      { kind, url },
      {
        ...sources,
        presignGet: objects.presignGet,
        ...(cache && {
          retainLocalImage: keeper('IMAGE_CACHE_FAILED'),
          retainLocalVideo: async (media) => ({
            ...(await keepVideo(media)),
            protectLocalFile: () => cache.protect(mediaKey),
          }),
        }),
      },
      {
        ...options,
        ...(thumbnail && { thumbnail }),
        onOssKey: (ossKey) => void uploaded.add(ossKey),
        onDiscardOssKey: remove,
      },
    )
    const { inlineBase64, ossKey, mimeType, size, previewable } = resolved
    if (inlineBase64 !== undefined) {
      const copy = (await cache?.storeBytes(entryKey, inlineBase64, mimeType)) ? await find(entryKey) : null
      const { expiresAt } = resolved
      return { url: copy?.uri ?? resolved.url, ossKey: '', mimeType, size: copy?.size ?? size, expiresAt, previewable }
    }
    if (resolved.expiresAt === REMOTE_MEDIA_NEVER_EXPIRES) {
      if (ossKey) remove(ossKey)
      return resolved
    }
    if (kind === 'image' && previewable && cache) {
      const storing = cache.store(entryKey, resolved.url, mimeType, size).then(async (isStored) => {
        const copy = isStored ? localCopyResolvedMedia(resolved, await find(entryKey)) : null
        if (!copy || !listener.onLocalCopy) return
        listener.onLocalCopy(copy)
        if (ossKey) remove(ossKey)
      })
      const settled = storing.catch(() => undefined).finally(() => pendingStores.delete(ossKey))
      if (ossKey) pendingStores.set(ossKey, settled)
    }
    return resolved
  }

  function remove(ossKey: string): void {
    uploaded.delete(ossKey)
    objects.remove(ossKey)
  }

  return {
    resolve,
    /** Nobody looks any more: what the computer uploaded for this goes, once it has been copied. */
    release(): void {
      for (const ossKey of uploaded) void Promise.resolve(pendingStores.get(ossKey)).then(() => remove(ossKey))
    },
  }
}
