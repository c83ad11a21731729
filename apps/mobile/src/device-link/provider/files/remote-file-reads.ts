/*
 * Reads the bytes of a file on another computer. It asks the host for an address of the file, then
 * gives that address to the media fetch, with an export of the file as its fallback. Addresses
 * stay in a map of the module, so they outlive the readers made here until one is made under a
 * different `ownerKey`.
 */
import { isSharedTaskPeer } from '@/labels/computers/scoped-peers'
import { CodedError } from '@/lib/coded-error'
import { log } from '@/lib/log'
import type { RemoteMediaResult } from '../../media/remote-media'
import { withTransientRemoteRetry } from '../transient-retry'
import { createRemoteMediaFetch, type RemoteMediaFetchOptions, type RemoteMediaOptions } from './remote-media-fetch'

export type RemoteBytesOptions = Pick<
  RemoteMediaOptions,
  'stream' | 'playback' | 'revalidate' | 'onProgress' | 'retainBackground'
>
export interface RemoteFileAnswer {
  ok?: boolean
  message?: string
  [member: string]: unknown
}

export interface RemoteFileReadsOptions extends RemoteMediaFetchOptions {
  /** Names account and sign-in: another one forgets the addresses that the last one was given. */
  ownerKey: string
  fileOp: <Answer = RemoteFileAnswer>(request: { op: string; [member: string]: unknown }) => Promise<Answer>
}

const cancelled = () => new CodedError('FILE_PEER_CANCELLED')

/** Addresses that hosts gave for files, so that a second look costs one request instead of three. */
let urlOwner = ''
const fileUrls = new Map<string, string>()

export function createRemoteFileReads(options: RemoteFileReadsOptions) {
  const { deviceId, ownerKey, isCurrent, fileOp } = options
  if (urlOwner !== ownerKey) {
    urlOwner = ownerKey
    fileUrls.clear()
  }

  const checkActive = (signal?: AbortSignal) => {
    if (signal?.aborted || !isCurrent()) throw cancelled()
  }

  const fetchRemoteMedia = createRemoteMediaFetch(options)

  async function readBytes(
    workdir: string,
    relPath: string,
    signal?: AbortSignal,
    beforeFetch?: () => unknown,
    { stream = false, ...reading }: RemoteBytesOptions = {},
  ): Promise<RemoteMediaResult> {
    checkActive(signal)
    const step = (op: string, fields: object) =>
      withTransientRemoteRetry(async () => {
        // The link may take a while to open and the answer a while to come, so the caller's wish
        // is checked around both waits. Standing inside the retried work, the checks run again
        // with each attempt.
        checkActive(signal)
        await beforeFetch?.()
        checkActive(signal)
        const answer = await fileOp({ op, workdir, ...fields })
        checkActive(signal)
        return answer
      })
    const exportFile = async () => {
      const exported = await step('export', { relPath })
      if (!exported.ok) throw new Error(exported.message || 'FILE_READ_FAILED')
      return exported as RemoteMediaResult
    }
    const fetch = (url: string) => fetchRemoteMedia(url, { signal, beforeFetch, ...reading }, exportFile, stream)
    const isShared = isSharedTaskPeer(deviceId)
    // As a JSON array the parts keep their borders: `a` with `b/c` cannot collide with `a/b` with
    // `c`.
    const key = JSON.stringify([ownerKey, deviceId, workdir, relPath])
    const known = fileUrls.get(key)
    // A known address skips both `caps` and `fileUrl`. Shared peers ask anew on each read.
    if (known && !isShared) return fetch(known)

    const { fileRead } = await step('caps', {})
    if (!fileRead && !isShared) {
      log('debug', 'files', 'file export without direct read', { reason: 'host-lacks-file-read' })
      return exportFile()
    }
    const { ok, url, message } = await step('fileUrl', { relPath })
    if (!ok || typeof url !== 'string') throw new Error(message || 'FILE_READ_FAILED')
    // By now a reader for another sign-in may have emptied the map; an address of the earlier one
    // must not go back in.
    if (isCurrent() && urlOwner === ownerKey) fileUrls.set(key, url)
    return fetch(url)
  }

  return { fetchRemoteMedia, readBytes }
}
