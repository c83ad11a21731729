/*
 * Turns the address of a picture or film into a data URI with its width and height. A picture is
 * first looked for among the thumbnails kept of sent attachments, then on the computer, then in
 * the address itself. Files and remote copies pass through `readShareImage`, which ends in a data
 * URI that React Native measures. Films take a separate way and yield a cover.
 */
import { Image } from 'react-native'
import { encodeBase64 } from 'tamber-shared/base64'
import { copyRemoteFile } from '@/device-link/media/copy-remote-file'
import { newStagedPath } from '@/device-link/media/peer-file-cache'
import type { ResolvedRemoteMedia } from '@/device-link/media/resolved-remote-media'
import { isDesktopLocalMediaUrl, isDirectPreviewableMediaUrl } from '@/files/transfers/media-urls'
import { imageMimeFromUrl } from '@/labels/remote-file-names'
import { files } from '@/platform/files/files'
import { videoCover } from '@/platform/files/video-cover'
import { resolveSentAttachmentThumb } from '../../outbox/attachments/sent-attachment-thumbs'
import type { ShareLoadedImage } from '../records/share-message'

export const SHARE_IMAGE_MAX_BYTES = 8_388_608
/**
 * Base64 writes three bytes as four characters, so the byte limit becomes 11,184,811 characters;
 * with the 127 added, an address may have 11,184,938.
 */
const MAX_DATA_URI = Math.ceil((SHARE_IMAGE_MAX_BYTES * 4) / 3) + 127

export type ResolveShareMedia = (
  media: { kind: 'image' | 'video'; url: string; previewable: boolean; thumbnail?: boolean },
  options: { signal: AbortSignal },
) => Promise<ResolvedRemoteMedia>

/** A picture of the phone's or of the computer's, in memory. What lies in the web is not fetched. */
export async function loadShareImage(
  url: string,
  resolve: ResolveShareMedia,
  signal: AbortSignal,
): Promise<ShareLoadedImage | null> {
  // A missing or unreadable thumbnail is no failure, the search just goes on with the address.
  const kept = await resolveSentAttachmentThumb(url).catch(() => null)
  const keptImage = kept && (await readShareImage(kept.uri, kept.mimeType, signal).catch(() => null))
  // The `catch` above also swallows an abort, so without this check a cancelled load would go on
  // to ask the computer.
  signal.throwIfAborted()
  if (keptImage) return keptImage
  const isOnComputer: boolean = isDesktopLocalMediaUrl(url)
  if (isOnComputer) {
    const media = await resolve({ kind: 'image', url, previewable: true, thumbnail: true }, { signal })
    // Judged by what the computer reports, before anything is copied. An empty or too large file
    // gives null, not an error.
    const isPicture = media.mimeType.startsWith('image/') && media.size > 0 && media.size <= SHARE_IMAGE_MAX_BYTES
    return isPicture ? readShareImage(media.url, media.mimeType, signal) : null
  }
  // A web address ends here, since it is no data URI. The length is checked on the text, before
  // anything decodes it.
  if (!url.startsWith('data:image/') || url.length > MAX_DATA_URI) return null
  return /;base64,/i.test(url) ? readShareImage(url, imageMimeFromUrl(url) ?? 'image/jpeg', signal) : measured(url)
}

/** A picture from any address that can be loaded. */
export async function readShareImage(
  source: string,
  mimeType: string,
  signal: AbortSignal,
): Promise<ShareLoadedImage | null> {
  // Already in memory, so `mimeType` isn't needed: the address names its own type.
  if (source.startsWith('data:')) return measured(source)
  if (source.startsWith('file:')) return readFile(source, mimeType)
  // Other addresses are copied to a temporary file first. It is removed whether the copy or the
  // reading succeeds or fails, and a failed removal doesn't hide the outcome.
  const path = await newStagedPath()
  try {
    await copyRemoteFile(source, path, { signal, maxBytes: SHARE_IMAGE_MAX_BYTES })
    return await readFile(path, mimeType)
  } finally {
    await files.remove(path).catch(() => undefined)
  }
}

async function readFile(path: string, mimeType: string): Promise<ShareLoadedImage | null> {
  // The size is asked for before reading, so a file that is too large never gets into memory. A
  // missing file counts as size 0 and gives null.
  const size = (await files.info(path))?.size ?? 0
  if (size <= 0 || size > SHARE_IMAGE_MAX_BYTES) return null
  return measured(`data:${mimeType};base64,${encodeBase64(await files.readBytes(path))}`)
}

const measured = (uri: string): Promise<ShareLoadedImage> =>
  new Promise((resolve, reject) => {
    // A picture whose size can't be found out rejects, which callers have to expect besides null.
    Image.getSize(uri, (width, height) => resolve({ uri, width, height }), reject)
  })

/** The first frame of a film. */
export async function loadShareVideoCover(
  url: string,
  resolve: ResolveShareMedia,
  signal: AbortSignal,
): Promise<ShareLoadedImage | null> {
  if (isDirectPreviewableMediaUrl(url)) return videoCover(url, signal)
  const media = await resolve({ kind: 'video', url, previewable: false }, { signal })
  if (!media.previewable || !media.mimeType.startsWith('video/')) return null
  // Where the media offers it, the local file is held until the cover has been made, and let go
  // even if that fails.
  const release = media.protectLocalFile?.()
  try {
    return await videoCover(media.url, signal)
  } finally {
    release?.()
  }
}
