/*
 * Lets the user pick a photo, turns it into a square JPEG of fixed width and checks its size in
 * bytes. On success the new file belongs to the caller, who has to call release when done with it.
 * A result that fails the check is removed here before the error is thrown.
 */
import { CodedError } from '@/lib/coded-error'
import { files } from '@/platform/files/files'
import { manipulateImage } from '@/platform/files/image-manipulator'
import { pickPhotos } from '@/platform/files/pickers'
import { GROUP_AVATAR_EDGE_PX, GROUP_AVATAR_MAX_BYTES } from '../uploads/avatar-upload'

export interface PickedAvatar {
  uri: string
  /** In bytes. */
  size: number
  mimeType: 'image/jpeg'
  release(): Promise<void>
}

/** A square picture from the phone's photos; null when the user thought better of it. */
export async function pickGroupAvatar(): Promise<PickedAvatar | null> {
  const picked = await pickPhotos({ square: true })
  const [photo] = picked.outcome === 'picked' ? picked.files : []
  if (!photo) return null
  const { uri, width = 0, height = 0 } = photo
  const edge = Math.min(width, height)
  // Cuts from the middle: 400 by 300 gives an edge of 300 starting at x 50 and y 0. Unknown
  // dimensions count as 0, and then, as with a picture already square, the crop is left out.
  const crop = {
    originX: Math.round((width - edge) / 2),
    originY: Math.round((height - edge) / 2),
    width: edge,
    height: edge,
  }
  const image = await manipulateImage(uri, {
    ...(edge > 0 && width !== height && { crop }),
    ...{ resize: { width: GROUP_AVATAR_EDGE_PX }, format: 'jpeg', compress: 0.85 },
  })
  // A failed removal is ignored, so cleaning up cannot hide the error or result that matters.
  const release = () => files.remove(image.uri).catch(() => undefined)
  // A file without information counts as 0 bytes and ends in the same error as one that is too
  // large.
  const size = (await files.info(image.uri))?.size ?? 0
  if (size <= 0 || size > GROUP_AVATAR_MAX_BYTES) {
    await release()
    throw new CodedError('AVATAR_TOO_LARGE')
  }
  return { uri: image.uri, size, mimeType: 'image/jpeg', release }
}
