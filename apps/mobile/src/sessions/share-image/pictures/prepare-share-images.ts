/*
 * Gathers the pictures of all messages by address, loads each address once and hands the result to
 * the messages that show it. Every prepared message gets a map of its own, empty at first, which
 * the workers fill while they go through one shared queue. Limits on pixels and on text length
 * hold for all messages together. A picture that fails or doesn't fit is simply missing from the
 * map.
 */
import { isDirectPreviewableMediaUrl } from '@/files/transfers/media-urls'
import { collectMobileMarkdownImages, mobileMarkdownImageUrlForWorkdir } from '../../rich-text/markdown/markdown-images'
import { youtubeVideo } from '../../rich-text/markdown/video-links'
import { conversationShareReadableBody, conversationShareVideoSources } from '../layout/rich-document'
import type { ConversationShareMessage, ShareLoadedImage } from '../records/share-message'

const MAX_PIXELS = 4_000_000
const MAX_TOTAL_PIXELS = 8_000_000
const MAX_TOTAL_LENGTH = 33_554_432
const AT_ONCE = 3

export type ShareImageLoader = (url: string, kind?: 'video') => Promise<ShareLoadedImage | null>

/** Where the paths in the texts lead. */
export interface ShareImagePlace {
  workdir?: string
  remoteHostId?: string
  sessionId?: string
}

/** One message's wish for a picture, by the address as the message has it. */
interface Use {
  source: string
  /**
   * How often the message shows the picture; each time counts against the limits.
   */
  occurrences: number
  images: Map<string, ShareLoadedImage>
}

interface Wanted {
  url: string
  isVideo: boolean
  occurrences: number
}

/** The messages with every picture that they show in memory, as far as it could be loaded and there is room. */
export async function prepareConversationShareImages(
  messages: readonly ConversationShareMessage[],
  load: ShareImageLoader,
  place: ShareImagePlace = {},
  isActive: () => boolean = () => true,
): Promise<ConversationShareMessage[]> {
  const uses = new Map<string, { isVideo: boolean; uses: Use[] }>()
  const prepared: ConversationShareMessage[] = []
  for (const message of messages) {
    if (!isActive()) return []
    const images = new Map<string, ShareLoadedImage>()
    for (const [source, { url, isVideo, occurrences }] of picturesOf(message, place)) {
      const entry = uses.get(url) ?? { isVideo: false, uses: [] }
      // If one message shows the address as a film, it is loaded as a film for all of them.
      entry.isVideo ||= isVideo
      // `images` is the same map that the prepared message gets below, so filling it later fills
      // the message.
      entry.uses.push({ source, occurrences, images })
      uses.set(url, entry)
    }
    prepared.push({ ...message, images })
  }

  let pixelsLeft = MAX_TOTAL_PIXELS
  let lengthLeft = MAX_TOTAL_LENGTH
  // The workers share this iterator, and each `next` hands out another address, so no two of them
  // load the same one.
  const waiting = uses.entries()
  const work = async () => {
    while (isActive() && pixelsLeft > 0 && lengthLeft > 0) {
      const { value, done } = waiting.next()
      if (done) return
      const [url, wanted] = value
      const image = await (wanted.isVideo ? load(url, 'video') : load(url)).catch(() => null)
      // Checked again, because the run may have been cancelled during the load.
      if (!isActive()) return
      const pixels = image ? pixelsOf(image) : null
      if (!image || !pixels) continue
      for (const { source, occurrences, images } of wanted.uses) {
        // Between this check and the subtraction nothing is awaited, so workers can't spend the
        // same room twice. With 4,000,000 of 8,000,000 pixels left, a picture of 4,000,000 shown
        // twice needs 8,000,000 and is skipped, while a smaller one after it may still fit.
        if (pixels * occurrences > pixelsLeft || image.uri.length * occurrences > lengthLeft) continue
        images.set(source, image)
        pixelsLeft -= pixels * occurrences
        lengthLeft -= image.uri.length * occurrences
      }
    }
  }
  await Promise.all(Array.from({ length: Math.min(AT_ONCE, uses.size) }, work))
  return isActive() ? prepared : []
}

/** Null for what can't be drawn. */
function pixelsOf({ uri, width, height }: ShareLoadedImage): number | null {
  const isPicture = uri.startsWith('data:image/') && Number.isFinite(width) && Number.isFinite(height)
  // Rounded up, so a fraction of a pixel counts as a whole one.
  const pixels = Math.ceil(width) * Math.ceil(height)
  return isPicture && width > 0 && height > 0 && pixels <= MAX_PIXELS ? pixels : null
}

function picturesOf(message: ConversationShareMessage, place: ShareImagePlace): Map<string, Wanted> {
  const found = new Map<string, Wanted>()
  const add = (source: string, url: string | null, isVideo = false) => {
    // Repeating a source raises its count: a name written three times stays one entry with
    // `occurrences` 3.
    if (url) found.set(source, { url, isVideo, occurrences: (found.get(source)?.occurrences ?? 0) + 1 })
  }
  const addressOf = (url: string) =>
    mobileMarkdownImageUrlForWorkdir(url, place.workdir, message.clientId, place.remoteHostId, place.sessionId)

  for (const { kind, uri } of message.attachments ?? []) if (kind === 'image' && uri) add(uri, uri)
  // With body parts, just their text pieces are searched, as quotes and commands show labels.
  // `body` counts when there are no parts.
  const texts = message.bodyParts?.flatMap((part) => (part.kind === 'text' ? [part.text] : [])) ?? [message.body]
  for (const text of message.secondaryBody ? [...texts, message.secondaryBody] : texts) {
    const videos = conversationShareVideoSources(message, text)
    for (const source of videos) {
      // YouTube films get no cover loaded here. They stay in `videos`, so the loop over images
      // below doesn't pick them up either.
      if (youtubeVideo(source)) continue
      // These addresses are complete; others are paths that must be resolved against the working
      // directory.
      const isWhole = isDirectPreviewableMediaUrl(source) || /^zqt-video:\/\//i.test(source)
      add(source, isWhole ? source : addressOf(source), true)
    }
    for (const { url } of collectMobileMarkdownImages(conversationShareReadableBody(message, text)))
      if (!videos.includes(url)) add(url, addressOf(url))
  }
  return found
}
