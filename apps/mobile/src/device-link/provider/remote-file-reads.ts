import { CodedError } from '@/lib/coded-error'
import { log } from '@/lib/log'
import { withTransientRemoteRetry } from './transient-retry'

/** A file of a computer: its bytes, or the object to which the computer uploaded it. */
export interface RemoteMediaResult {
  ossKey?: string
  mimeType?: string
  size?: number
  version?: string
  inlineBase64?: string
  transferRequired?: boolean
}
export interface RemoteMediaOptions {
  signal?: AbortSignal
  /** Runs before each request to the computer; callers open its link here. */
  beforeFetch?: () => unknown
  thumbnail?: boolean
  skipCache?: boolean
}
export interface RemoteFileAnswer {
  ok?: boolean
  message?: string
  [member: string]: unknown
}

export interface RemoteFileReadsOptions {
  deviceId: string
  /** Names account and sign-in: another one forgets the addresses that the last one was given. */
  ownerKey: string
  isCurrent: () => boolean
  invokeMedia: (request: object) => Promise<RemoteMediaResult>
  fileOp: <Answer = RemoteFileAnswer>(request: { op: string; [member: string]: unknown }) => Promise<Answer>
}

const cancelled = () => new CodedError('FILE_PEER_CANCELLED')

/** Addresses that hosts gave for files, so that a second look costs one request instead of three. */
let urlOwner = ''
const fileUrls = new Map<string, string>()

export function createRemoteFileReads({ deviceId, ownerKey, isCurrent, invokeMedia, fileOp }: RemoteFileReadsOptions) {
  if (urlOwner !== ownerKey) {
    urlOwner = ownerKey
    fileUrls.clear()
  }

  const checkActive = (signal?: AbortSignal) => {
    if (signal?.aborted || !isCurrent()) throw cancelled()
  }

  /** Small files come inside the answer; for others the computer uploads and names the object. */
  async function fetchRemoteMedia(url: string, options: RemoteMediaOptions = {}): Promise<RemoteMediaResult> {
    const { signal, beforeFetch, thumbnail, skipCache } = options
    const request = async (prepareOnly: boolean) => {
      checkActive(signal)
      await beforeFetch?.()
      checkActive(signal)
      const result = await invokeMedia({
        url,
        prepareOnly,
        ...(skipCache && { skipCache }),
        ...(thumbnail && { thumbnail }),
      })
      checkActive(signal)
      return result
    }
    const prepared = await request(!thumbnail)
    return prepared.inlineBase64 !== undefined || prepared.ossKey ? prepared : request(false)
  }

  async function readBytes(
    workdir: string,
    relPath: string,
    signal?: AbortSignal,
    beforeFetch?: () => unknown,
  ): Promise<RemoteMediaResult> {
    checkActive(signal)
    const step = (op: string, fields: object) =>
      withTransientRemoteRetry(async () => {
        checkActive(signal)
        await beforeFetch?.()
        checkActive(signal)
        const answer = await fileOp({ op, workdir, ...fields })
        checkActive(signal)
        return answer
      })
    const key = JSON.stringify([ownerKey, deviceId, workdir, relPath])
    const known = fileUrls.get(key)
    if (known) return fetchRemoteMedia(known, { signal, beforeFetch })

    const { fileRead } = await step('caps', {})
    if (!fileRead) {
      log('debug', 'files', 'file export without direct read', { reason: 'host-lacks-file-read' })
      const exported = await step('export', { relPath })
      if (!exported.ok) throw new Error(exported.message || 'FILE_READ_FAILED')
      return exported as RemoteMediaResult
    }
    const { ok, url, message } = await step('fileUrl', { relPath })
    if (!ok || typeof url !== 'string') throw new Error(message || 'FILE_READ_FAILED')
    if (isCurrent() && urlOwner === ownerKey) fileUrls.set(key, url)
    return fetchRemoteMedia(url, { signal, beforeFetch })
  }

  return { fetchRemoteMedia, readBytes }
}
