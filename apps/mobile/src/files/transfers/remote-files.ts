/*
 * Makes `FileSource` objects for the files of one computer, either through the file browser by
 * relative path or through a media address. Both ways share `bytesFrom`, which turns a fetch into
 * `open` and `save`. Nothing is fetched when a source is made; the work begins when a viewer
 * opens, reads or saves it.
 */
import { basenameRemotePath } from 'tamber-shared/remote-path'
import { getMobileAuthOwner } from '@/auth/auth-owner'
import type { MediaObjects } from '@/device-link/media/media-objects'
import type { RemoteMediaResult } from '@/device-link/media/remote-media'
import { takeRemoteFile } from '@/device-link/media/take-remote-file'
import type { MobileTamberTransport } from '@/device-link/provider/host-transport'
import { withTransientRemoteRetry } from '@/device-link/provider/transient-retry'
import { joinRelPath, resolveBeside } from '../kinds/remote-paths'
import type { FileSource, OpenFileOptions } from './file-source'
import { isDesktopLocalMediaUrl, type RemoteHostPlace, remoteFileMediaUrl } from './media-urls'
import { openRemoteFile } from './open-remote-file'
import { MAX_TEXT_BYTES, readFileText, readLimitedText, readOpenedText } from './read-file-text'

export interface RemoteFilePlace {
  deviceId: string
  sessionId: string
  /** The folder through which files are read. */
  workdir: string
  /** The machine behind the computer on which the task works. */
  remoteHostId?: string
}
export interface RemoteFilesDeps extends RemoteFilePlace {
  transport: MobileTamberTransport
  objects: MediaObjects
  openLink: (deviceId: string) => Promise<unknown>
}
export type RemoteFiles = ReturnType<typeof createRemoteFiles>

/** The files of one computer, for viewers and for sharing. */
export function createRemoteFiles({ deviceId, sessionId, workdir, remoteHostId, ...deps }: RemoteFilesDeps) {
  const { transport, objects, openLink } = deps
  // Handed to the byte fetches below, so that the link to the device is asked for when a file is
  // needed and not when its source is made.
  const beforeFetch = () => openLink(deviceId)
  // Undefined when the task runs on the computer itself; the media address then carries no host
  // fields.
  const host: RemoteHostPlace | undefined = remoteHostId ? { sessionId, remoteHostId, workdir } : undefined
  // Account and device are part of the key, so the same path on two computers gives two keys. JSON
  // keeps the parts apart: ["a","b/c"] and ["a/b","c"] stay different, where plain joining with a
  // slash would make them equal.
  const keyOf = (path: string) => JSON.stringify([getMobileAuthOwner().accountKey, deviceId, path])

  const reading = ({ stream = false, onProgress }: OpenFileOptions) => ({
    ...{ stream, onProgress, playback: stream },
    // A copy on the phone will do, but only one of the file as it is now.
    revalidate: true,
  })
  // Each `open` or `save` fetches anew with its own options, so a signal or progress callback
  // belongs to that one call.
  const bytesFrom = (
    fetch: (options: OpenFileOptions) => Promise<RemoteMediaResult>,
  ): Pick<FileSource, 'open' | 'save'> => ({
    open: async (options = {}) => openRemoteFile(await fetch(options), objects, options),
    async save(path, options) {
      const result = await fetch(options)
      await takeRemoteFile(result, path, objects, options)
      return { mimeType: result.mimeType }
    },
  })

  /** A file below the folder. */
  function inFolder(relPath: string): FileSource {
    // The full path serves for display and for the key, while the reads below go by `workdir` and
    // `relPath`.
    const path = joinRelPath(workdir, relPath)
    return {
      ...{ name: basenameRemotePath(relPath), path, key: keyOf(path) },
      ...bytesFrom((options) =>
        transport.fileBrowser.readBytes(workdir, relPath, options.signal, beforeFetch, reading(options)),
      ),
      readText: () => readFileText(transport, workdir, relPath),
      beside(target) {
        // Null means that the target leads to no usable path. A found one is addressed with
        // `baseDir`, so the computer refuses it should it lie outside the folder.
        const found = resolveBeside(relPath, target)
        return found === null ? null : byAddress(joinRelPath(workdir, found), { baseDir: workdir })
      },
    }
  }
  const bytesAt = (url: string) =>
    bytesFrom((options) =>
      withTransientRemoteRetry(() =>
        transport.fetchRemoteMedia(url, { signal: options.signal, beforeFetch, ...reading(options) }),
      ),
    )
  /** The shortest way to a file, for documents that need many. */
  function byAddress(path: string, limits: { baseDir?: string }): FileSource {
    // Text has an address of its own with a limit of 10,485,760 bytes. The address for `open` and
    // `save` goes without it, so a larger file can still be shown or shared.
    const text = bytesAt(remoteFileMediaUrl(path, host, { ...limits, maxBytes: MAX_TEXT_BYTES }))
    return {
      ...{ name: basenameRemotePath(path), path },
      ...bytesAt(remoteFileMediaUrl(path, host, limits)),
      // A refusal for size comes back as `OVERSIZE`; other failures are thrown.
      readText: (signal) => readLimitedText(text, signal),
    }
  }
  /** Any file of the computer, by its path or by the address that a message has for it. */
  function anywhere(pathOrUrl: string, name?: string): FileSource {
    // A plain path goes by a new address and a given name replaces its last part. The key is added
    // here because `byAddress` sets none, which leaves the files from `beside` without one.
    if (!isDesktopLocalMediaUrl(pathOrUrl))
      return { ...byAddress(pathOrUrl, {}), ...(name && { name }), key: keyOf(pathOrUrl) }
    // The address from the message is used as it came, with no limit added.
    const bytes = bytesAt(pathOrUrl)
    // The path is empty, as such an address names no place that people know.
    return {
      ...{ name: name ?? basenameRemotePath(pathOrUrl), path: '', key: keyOf(pathOrUrl) },
      ...bytes,
      // Since the address carries no limit, the size is checked after opening. `readOpenedText`
      // also releases the file, whether or not it could be read.
      readText: async (signal) => readOpenedText(await bytes.open({ signal })),
    }
  }
  return { inFolder, anywhere, host, transport, objects }
}
