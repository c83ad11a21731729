/*
 * Fetches media of one computer by several routes: a copy on the phone, inline data, a direct
 * transfer or stream between the devices, or an uploaded object. It builds a set of callbacks per
 * call, and `readDeviceFile` runs them; which ones it gets depends on the options and on whether
 * the peer is shared. Requests to the host go through `request`, which checks before sending that
 * the caller still waits. The finished result may carry a `cacheDownload` function that keeps an
 * uploaded object on the phone later.
 */
import { FILE_PEER_MAX_BYTES } from 'tamber-shared/file-peer/file-peer-messages'
import { isSharedTaskPeer } from '@/labels/computers/scoped-peers'
import { CodedError } from '@/lib/coded-error'
import { log } from '@/lib/log'
import { errorText, mediaExtOf, nextFileTrace } from '../../media/file-read-diagnostics'
import { createPeerFileCache } from '../../media/peer-file-cache'
import { type FileProgress, type PeerFileDescription, tryMobilePeerFile } from '../../media/peer-hooks'
import { peerMediaPlayback, peerMediaUri, releasePeerMedia } from '../../media/peer-media'
import { type RemoteMediaResult, validFileVersion } from '../../media/remote-media'
import { readDeviceFile } from './device-file-reader'
import { openPeerMediaStream } from './peer-media-stream'

export interface RemoteMediaOptions {
  signal?: AbortSignal
  /** Runs before each request to the computer; callers open its link here. */
  beforeFetch?: () => unknown
  thumbnail?: boolean
  skipCache?: boolean
  /** The caller has a copy and wants to know whether it is still the newest. */
  revalidate?: boolean
  /** False: the caller wants a file that it can keep, so that a copy on the phone may come first. */
  stream?: boolean
  playback?: boolean
  onProgress?: FileProgress
  /** Gets a newer result after a copy from the phone was handed out. */
  retainBackground?: (result: RemoteMediaResult, isCurrent: () => boolean) => unknown
  /** Told an uploaded object that nobody will use. */
  onDiscardOssKey?: (ossKey: string) => void
}

export interface RemoteMediaFetchOptions {
  deviceId: string
  /** Names the account's copies on the phone; none without an account. */
  cacheScope?: string
  isCurrent: () => boolean
  isOwnerCurrent: () => boolean
  invokeMedia: (request: object) => Promise<RemoteMediaResult>
}

/** More than this, a film would begin late if all of it came first. */
const PLAYED_WHOLE_BYTES = 8_388_608

const cancelled = () => new CodedError('FILE_PEER_CANCELLED')

/** Reads media of one computer, whichever way they come. */
export function createRemoteMediaFetch(transport: RemoteMediaFetchOptions) {
  const { deviceId, cacheScope, isCurrent, isOwnerCurrent, invokeMedia } = transport
  const isShared = isSharedTaskPeer(deviceId)
  const openCache = async () => (cacheScope && isCurrent() ? createPeerFileCache(cacheScope).catch(() => null) : null)

  // Called without a choice, this streams. `readBytes` passes its own `stream`, which is false
  // unless asked for, so the two entries differ in their default.
  return async function fetchRemoteMedia(
    url: string,
    options: RemoteMediaOptions = {},
    fallback?: () => Promise<RemoteMediaResult>,
    stream = options.stream ?? true,
  ): Promise<RemoteMediaResult> {
    const { signal, beforeFetch, thumbnail, skipCache, revalidate, playback, onProgress } = options
    // Thumbnails get trace 0, which is falsy and so silences the log lines of this read.
    const trace = thumbnail ? 0 : nextFileTrace()
    if (trace) log('debug', 'files', 'remote read start', { trace, ext: mediaExtOf(url), stream })
    const isActive = () => isCurrent() && !signal?.aborted

    // The two flags choose the kind of answer: both true for preparing and revalidating,
    // `prepareOnly` alone for inline data, both false for the upload. Shared peers never get
    // `metadataOnly`, whatever the caller passed.
    async function request(prepareOnly: boolean, metadataOnly: boolean): Promise<RemoteMediaResult> {
      if (!isActive()) throw cancelled()
      await beforeFetch?.()
      // `beforeFetch` may wait for a link, and the caller may have given up meanwhile.
      if (!isActive()) throw cancelled()
      return invokeMedia({
        url,
        prepareOnly,
        ...(metadataOnly && !isShared && { metadataOnly }),
        ...(skipCache && { skipCache }),
        ...(thumbnail && { thumbnail }),
      })
    }
    const staged = async <Result extends RemoteMediaResult | null>(stage: string, work: () => Promise<Result>) => {
      const startedAt = performance.now()
      const about = () => ({ trace, ms: Math.round(performance.now() - startedAt) })
      try {
        const result = await work()
        if (trace) log('debug', 'files', `remote read ${stage}`, { ...about(), ...descriptionOf(result) })
        return result
      } catch (error) {
        if (trace) log('warn', 'files', `remote read ${stage} failed`, { ...about(), error: errorText(error) })
        throw error
      }
    }

    /** Adds the way to keep an uploaded object on the phone, for whoever learns its address. */
    function withCacheDownload(result: RemoteMediaResult): RemoteMediaResult {
      // A copy needs an uploaded object to load and a valid version to be filed under. Other
      // results, and those for streams and thumbnails, go back as they came.
      if (stream || thumbnail || !result.ossKey || !validFileVersion(result.version)) return result
      const isWanted = () => isOwnerCurrent() && isActive()
      // The function is set on the result itself, not on a copy of it, so holders of the same
      // object see it too.
      result.cacheDownload = async (getUrl) => {
        if (!isWanted()) throw cancelled()
        const cache = await openCache()
        // A failed download counts as "no copy" and becomes null, as does a missing cache.
        // Cancelling is told apart below by asking `isWanted` again.
        const copy =
          (await cache?.download(deviceId, url, result, getUrl, isWanted, signal, onProgress).catch(() => null)) ?? null
        if (isWanted()) return copy
        // The download finished, but nobody will take the copy: it is released here before the
        // cancellation is thrown, or it would stay held.
        if (copy) releasePeerMedia(peerMediaUri(copy))
        throw cancelled()
      }
      return result
    }

    const result = await readDeviceFile({
      ...(!stream &&
        !revalidate &&
        !skipCache &&
        !thumbnail &&
        !isShared && {
          cacheFirst: {
            // Offered when the caller wants a file to keep and accepts a copy that may be old.
            // `revalidate` and `skipCache` rule it out, since both ask about the host's present
            // file.
            read: async () => (await openCache())?.readLatest(deviceId, url, isActive) ?? null,
            retain: async (newer: RemoteMediaResult) =>
              void (await options.retainBackground?.(withCacheDownload(newer), isCurrent)),
          },
        }),
      ...(playback &&
        !isShared && {
          peerStream: (file: PeerFileDescription) => openPeerMediaStream(deviceId, url, file, isCurrent, signal),
        }),
      // A thumbnail is asked for with both flags false, as in the upload; other media start with
      // metadata alone.
      prepare: () => staged('prepare', () => request(!thumbnail, !thumbnail)),
      revalidate: () => request(true, true),
      inline: () => request(true, false),
      ...(!thumbnail && {
        inlineCache: {
          async read(version: string) {
            const cache = await openCache()
            // Skipping the cache also drops what it holds for this address, so that a later read
            // does not find the old copy. If dropping fails, the read goes on.
            if (skipCache) await cache?.invalidate(deviceId, url).catch(() => undefined)
            return (!skipCache && cache?.readInline(deviceId, url, version)) || null
          },
          store(answer: RemoteMediaResult) {
            // Not awaited, so storing does not hold up the answer. Opening the cache takes time,
            // hence the check after it and not before.
            void openCache().then((cache) => {
              if (isActive()) cache?.storeInline(deviceId, url, answer)
            })
          },
        },
      }),
      async peer(file) {
        // Null means that this route is not taken. The limit itself still passes: for playback a
        // file of 8388608 bytes comes directly, one of 8388609 does not.
        if (isShared || file.size > (playback ? PLAYED_WHOLE_BYTES : FILE_PEER_MAX_BYTES)) return null
        const description = { ...file, ...(skipCache && { skipCache }) }
        return staged('direct', () =>
          tryMobilePeerFile(deviceId, url, signal, trace || undefined, description, onProgress),
        )
      },
      fallback() {
        try {
          // Sets the progress back to zero, since a direct transfer may already have reported some
          // of it.
          onProgress?.(0, 0)
        } catch {
          // The file does not depend on who watches it.
        }
        // The caller's own fallback, such as the export in `readBytes`, goes before the upload
        // request, except for shared peers.
        return staged('upload', () => (fallback && !isShared ? fallback() : request(false, false)))
      },
      discard(unused) {
        // What has to be given back depends on the route: a stream is closed, a file on the phone
        // released, an uploaded object reported. The last needs the same account but not a live
        // `isCurrent`.
        const stream = peerMediaPlayback(unused)
        const uri = peerMediaUri(unused)
        if (stream) stream.close()
        else if (uri) releasePeerMedia(uri)
        else if (unused.ossKey && isOwnerCurrent()) options.onDiscardOssKey?.(unused.ossKey)
      },
      isCurrent,
      signal,
    })
    if (trace) {
      const route = peerMediaUri(result) ? 'direct' : result.inlineBase64 === undefined ? 'upload' : 'inline'
      log('debug', 'files', 'remote read result', { trace, route, size: result.size })
    }
    return withCacheDownload(result)
  }
}

function descriptionOf(result: RemoteMediaResult | null) {
  if (!result) return { found: false }
  const { size, mimeType, transferRequired, inlineBase64 } = result
  return { size, mimeType, transferRequired, inline: inlineBase64 !== undefined }
}
