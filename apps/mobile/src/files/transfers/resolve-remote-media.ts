import { decodeBase64 } from 'tamber-shared/base64'
import { objectAddress } from '@/device-link/media/local-media-receipts'
import { peerMediaExpiry, peerMediaUri, releasePeerMedia } from '@/device-link/media/peer-media'
import type { RemoteMediaResult } from '@/device-link/media/remote-media'
import {
  canPreviewResolvedRemoteMedia,
  type LocalMediaCopy,
  localCopyResolvedMedia,
  REMOTE_MEDIA_NEVER_EXPIRES,
  type ResolvedRemoteMedia,
} from '@/device-link/media/resolved-remote-media'
import { i18n } from '@/i18n/i18n'
import { WordedError } from '@/lib/coded-error'
import { asRecord, readName } from '@/lib/read-record'
import { isDesktopLocalMediaUrl } from './media-urls'

export interface RemoteMediaRequest {
  kind: string
  url: string
}
export interface RemoteMediaResolveOptions {
  signal?: AbortSignal
  thumbnail?: boolean
  /** Ask the computer, whatever the phone has. */
  skipCache?: boolean
  stream?: boolean
  /** Told each copy that the computer uploaded, for the caller to delete. */
  onOssKey?: (ossKey: string) => void
  /** Told each of them that came too late for any use. */
  onDiscardOssKey?: (ossKey: string) => void
}
interface FetchOptions extends Omit<RemoteMediaResolveOptions, 'onOssKey'> {
  revalidate: boolean
}
/** Makes a lasting copy of a file that is on the phone for a moment only, or fails. */
type Retain = (media: ResolvedRemoteMedia) => Promise<ResolvedRemoteMedia>
export interface RemoteMediaResolveDeps {
  fetchRemoteMedia: (url: string, options: FetchOptions) => Promise<RemoteMediaResult>
  presignGet: (ossKey: string) => Promise<unknown>
  findLocalImage?: (url: string) => Promise<LocalMediaCopy | null>
  retainLocalImage?: Retain
  retainLocalVideo?: Retain
}

const MAX_INLINE_LENGTH = 1_048_576
const refused = (reason: 'notFetchableMedia' | 'mediaResultInvalid' | 'mediaUrlInvalid') =>
  new WordedError(i18n.t(`composer.attachments.${reason}`))

/** Turns a medium of a computer into something that a viewer can load, whichever way it comes. */
export async function resolveMobileRemoteMedia(
  request: RemoteMediaRequest,
  deps: RemoteMediaResolveDeps,
  options: RemoteMediaResolveOptions = {},
): Promise<ResolvedRemoteMedia> {
  const { kind, url } = request
  const { onOssKey, ...asked } = options
  const isWholeImage = kind === 'image' && !options.thumbnail
  const retain = kind === 'video' ? deps.retainLocalVideo : isWholeImage ? deps.retainLocalImage : undefined
  if (kind === 'image' && !options.skipCache) {
    const copy = await deps.findLocalImage?.(url).catch(() => null)
    const local = localCopyResolvedMedia({ ossKey: '' }, copy)
    if (local) return local
  }
  if (!isDesktopLocalMediaUrl(url)) throw refused('notFetchableMedia')

  /** The file on the phone goes when it was copied; without a copy it stays for whoever shows it. */
  async function kept(media: ResolvedRemoteMedia, fallback?: ResolvedRemoteMedia): Promise<ResolvedRemoteMedia> {
    if (!retain) return media
    try {
      return await retain(media)
    } catch (error) {
      if (kind !== 'image') throw error
      if (fallback) return fallback
      return resolveMobileRemoteMedia(request, { ...deps, retainLocalImage: undefined }, { ...options, stream: true })
    } finally {
      releasePeerMedia(media.url)
    }
  }

  const result = await deps.fetchRemoteMedia(url, {
    ...asked,
    ...(retain && { stream: false }),
    // What is kept is not asked about again, so that it must not come from an older copy.
    revalidate: true,
  })
  const { mimeType = '', size = -1, ossKey = '', inlineBase64 } = result
  const media = { ossKey: '', mimeType, size, previewable: canPreviewResolvedRemoteMedia(kind, mimeType) }
  const staged = peerMediaUri(result)
  if (staged) return kept({ ...media, url: staged, expiresAt: peerMediaExpiry(result) ?? '' })
  if (inlineBase64 !== undefined && isInline(result)) {
    const inline = `data:${mimeType};base64,${inlineBase64}`
    return { ...media, url: inline, expiresAt: REMOTE_MEDIA_NEVER_EXPIRES, inlineBase64 }
  }
  if (ossKey) onOssKey?.(ossKey)
  if (!ossKey || !mimeType || !(size >= 0)) throw refused('mediaResultInvalid')

  const answer = asRecord(await deps.presignGet(ossKey))
  const getUrl = objectAddress(answer)
  const expiresAt = readName(answer?.expiresAt)
  if (!getUrl || !expiresAt || Number.isNaN(Date.parse(expiresAt))) throw refused('mediaUrlInvalid')
  const uploaded = { ...media, ossKey, url: getUrl, expiresAt }
  const download = await result.cacheDownload?.(getUrl)
  const file = download && peerMediaUri(download)
  return file ? kept({ ...uploaded, url: file, expiresAt: peerMediaExpiry(download) ?? '' }, uploaded) : uploaded
}

/** The type becomes part of an address: it must not end it early. */
function isInline({ inlineBase64 = '', mimeType = '', size }: RemoteMediaResult): boolean {
  if (inlineBase64.length > MAX_INLINE_LENGTH || !/^[\w.+-]+\/[\w.+-]+$/.test(mimeType)) return false
  return decodeBase64(inlineBase64)?.length === size
}
