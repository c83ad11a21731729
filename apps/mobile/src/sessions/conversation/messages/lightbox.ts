/*
 * Finds where a tapped picture stands in a gallery and which pictures the viewer pages through
 * from there. Both functions go by the payload's gallery key, and compare trimmed addresses when
 * it has none. The lists passed in are left unchanged.
 */
import type { MediaPayload, MessagePayload } from '../../presentation/messages/message-payload'
import { type GalleryImage, isLightboxMediaKind } from './gallery-images'

/** The place of a tapped picture in its gallery, or -1. */
export function galleryImageIndexForPayload(images: readonly GalleryImage[], payload: MessagePayload): number {
  if (payload.kind !== 'media' || !isLightboxMediaKind(payload.media.kind)) return -1
  const { galleryImageKey, galleryImageSlot } = payload
  if (!galleryImageKey) {
    const url = payload.media.url.trim()
    return url === '' ? -1 : images.findIndex((image) => image.url === url)
  }
  const at = images.findIndex(({ key }) => key === galleryImageKey)
  // A key that is not found gives way to the slot: with slot 2, the first image whose payload has
  // slot 2 is taken. Without a slot the answer stays -1.
  if (at >= 0 || galleryImageSlot === undefined) return at
  return images.findIndex((image) => image.payload.galleryImageSlot === galleryImageSlot)
}

export interface LightboxOptions {
  groupKey?: string
  /** What the gallery held when the picture was tapped. */
  fallbackImages?: readonly GalleryImage[]
  groupOnly?: boolean
  allowFallback?: boolean
}

/** The pictures among which the viewer pages. */
export function lightboxImagesForPayload(
  images: readonly GalleryImage[],
  payload: MediaPayload,
  { groupKey, fallbackImages, groupOnly, allowFallback }: LightboxOptions = {},
): GalleryImage[] {
  const inGroup = (key: string | undefined, list = images) => list.filter((image) => image.groupKey === key)
  const sentKey = payload.galleryImageKey
  if (sentKey && groupKey) {
    const group = inGroup(groupKey)
    // With groupOnly, an empty group is the final answer, so no pictures from elsewhere slip in.
    if (group.length > 0 || groupOnly) return group
  }
  const url = payload.media.url.trim()
  const matches = images.filter((image) => (sentKey ? image.key === sentKey : url !== '' && image.url === url))
  const [first] = matches
  if (first) {
    // One picture can stand in several groups. The requested group wins if a match lies in it;
    // otherwise an ungrouped first match opens the whole gallery, and matches spread over
    // different groups decide nothing here.
    if (groupKey && matches.some((image) => image.groupKey === groupKey)) return inGroup(groupKey)
    if (!first.groupKey) return [...images]
    if (matches.every((image) => image.groupKey === first.groupKey)) return inGroup(first.groupKey)
  }
  if (sentKey && !allowFallback) return []
  if (sentKey && fallbackImages) {
    const group = groupKey ? inGroup(groupKey, fallbackImages) : fallbackImages.filter(({ key }) => key === sentKey)
    if (group.length > 0) return groupKey ? group : [...fallbackImages]
  }
  return [{ key: 'lightbox:payload', title: payload.title ?? '', url: payload.media.url, payload }]
}
