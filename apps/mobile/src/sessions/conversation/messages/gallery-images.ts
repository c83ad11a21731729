/*
 * Gathers the pictures and videos that a conversation can show in the lightbox, and the payloads
 * of what came with one row. A collector walks the items, nested groups included, builds payloads
 * from attachments, media and Markdown pictures, and hands them to `add`, which drops repeats
 * within a row. Pictures of pending inputs join through `pendingSendGalleryImage`. The collector's
 * list and its set of seen pictures last for one call. The payload list of a row starts from its
 * messages and then takes from the gallery what they did not give.
 */
import type { PayloadMedia } from 'tamber-shared/tool-calls/tool-result-payload'
import { isDesktopLocalMediaUrl, isDirectPreviewableMediaUrl } from '@/files/transfers/media-urls'
import { i18n } from '@/i18n/i18n'
import { log } from '@/lib/log'
import {
  applySentAttachmentThumbOverlay,
  getSentAttachmentThumbUri,
} from '../../outbox/attachments/sent-attachment-thumbs'
import { sentImageGalleryKey } from '../../outbox/attachments/sent-image-gallery-key'
import type { PendingSendThumb } from '../../outbox/pending/pending-send-item'
import { payloadMediaKindLabel } from '../../presentation/media/payload-media'
import { lastingRowId } from '../../presentation/messages/message-order'
import {
  buildAttachmentPayload,
  buildMediaPayload,
  type MediaPayload,
  type MessagePayload,
} from '../../presentation/messages/message-payload'
import {
  collectMobileMarkdownImages,
  isMobileMarkdownImageDirectUrl,
  mobileMarkdownImageTitle,
  mobileMarkdownManagedImagePreviewUrl,
} from '../../rich-text/markdown/markdown-images'
import type { MessageRenderItem } from '../items/render-items'
import { type ConversationPlace, svgAttachmentForDisplay } from './message-attachments'
import type { NormalizedMessage } from './normalized-message'

export interface GalleryImage {
  key: string
  title: string
  url: string
  payload: MediaPayload
  /** The row of the list that holds the picture. */
  groupKey?: string
  previewUri?: string
}

/** What the outbox still knows of a picture that was sent from here. */
export interface SentImagePreview {
  attachmentId: string
  uri?: string | null
  sourceRef?: string | null
  galleryImageKey?: string | null
}
/**
 * `imageIndex` counts the images of the message, not all its attachments. Null and undefined both
 * mean that nothing is known of the picture.
 */
export type GetImagePreview = (
  clientId: string,
  imageIndex: number,
  name: string,
  attachmentId: undefined,
  sha256: string | undefined,
  uri: string | undefined,
) => SentImagePreview | null | undefined

export const isLightboxMediaKind = (kind: unknown): boolean => kind === 'image' || kind === 'video'

/** Closes a switch over the kinds of items: one that is not handled breaks the build, and is told of in the log. */
export function logUnhandledRenderItem(item: never): void {
  // The type says that no item gets here, so the kind can be read only after a cast.
  log('warn', 'lifecycle', 'unhandled render item variant', { type: (item as { type?: unknown }).type })
}

/** The pictures and videos of a conversation in their order, each address once in a row of the list. */
export function collectMobileMessageGalleryImages(
  items: readonly MessageRenderItem[],
  place: ConversationPlace = {},
  getImagePreview?: GetImagePreview,
): GalleryImage[] {
  const collector = new GalleryCollector(place, getImagePreview)
  for (const item of items) collector.visit(item, item.key)
  return collector.images
}

class GalleryCollector {
  readonly images: GalleryImage[] = []
  private readonly seen = new Set<string>()
  private readonly place: ConversationPlace
  private readonly getImagePreview: GetImagePreview | undefined

  constructor(place: ConversationPlace, getImagePreview?: GetImagePreview) {
    this.place = place
    this.getImagePreview = getImagePreview
  }

  /**
   * `groupKey` remains that of the outermost row through all nesting, while keys of pictures use
   * the nested item's own key. Two messages inside one work group therefore share their check for
   * repeats.
   */
  visit(item: MessageRenderItem, groupKey: string): void {
    switch (item.type) {
      case 'message':
      case 'thinking':
        this.addMessage(item.message, item.key, groupKey)
        if (item.type === 'message') this.addMarkdownImages(item.message, item.key, groupKey)
        break
      case 'tool_group':
        for (const [index, tool] of item.tools.entries()) this.addMessage(tool, `${item.key}:tool:${index}`, groupKey)
        break
      case 'work_group':
        // Children of other kinds are passed over here; a `tool_media` row, for one, repeats tools
        // that its `tool_group` already covers.
        for (const child of item.children)
          if (['message', 'thinking', 'tool_group', 'work_group'].includes(child.type)) this.visit(child, groupKey)
        break
      case 'subagent_group':
        for (const child of item.childItems) this.visit(child, groupKey)
        break
      case 'pending_send':
        for (const [slot, thumb] of item.thumbs.entries()) {
          const image = pendingSendGalleryImage(thumb, undefined, slot)
          if (image) this.add({ ...image, groupKey })
        }
        break
      case 'tool_media':
      case 'todo':
      case 'agent_task':
      case 'fork_origin':
      case 'drawn':
        break
      default:
        logUnhandledRenderItem(item)
    }
  }

  /**
   * Decides whether a picture joins the list. The address comes from the payload, trimmed, so
   * callers need not fill in `url`.
   */
  private add({ previewUri, ...image }: GalleryImage): void {
    const { groupKey, payload } = image
    const url = payload.media.url.trim()
    if (url === '' || !isLightboxMediaKind(payload.media.kind)) return
    const byUrl = `${groupKey}::url:${url}`
    // A picture with a slot key is known by that key, so two slots with one address both stay. Its
    // address is noted as well, which makes a later copy without a key count as a repeat.
    const identity = payload.galleryImageKey ? `${groupKey}::slot:${payload.galleryImageKey}` : byUrl
    if (this.seen.has(identity)) return
    this.seen.add(identity).add(byUrl)
    this.images.push({ ...image, url, ...(previewUri && { previewUri }) })
  }

  private addMessage(message: NormalizedMessage, prefix: string, groupKey: string): void {
    let imageIndex = -1
    for (const [index, attachment] of (message.attachments ?? []).entries()) {
      const shown = svgAttachmentForDisplay(attachment, message.key, this.place)
      // Counted before images without an address are skipped, so they still use up a number: if
      // the second of three has none, the third is asked about with index 2. Files are not
      // counted.
      if (shown.kind === 'image') imageIndex += 1
      if (shown.kind === 'image' && !shown.uri) continue
      const payload = buildAttachmentPayload(applySentAttachmentThumbOverlay(shown))
      if (payload.kind !== 'media') continue
      const clientId = shown.kind === 'image' ? lastingRowId(message.source) : null
      const preview = clientId
        ? this.getImagePreview?.(clientId, imageIndex, shown.name, undefined, shown.sha256, shown.uri)
        : null
      // The phone's own copy is preferred, looked up by the outbox's reference or else by the
      // attachment's address; the outbox's `uri` comes last.
      const previewUri = clientId
        ? (getSentAttachmentThumbUri(preview?.sourceRef ?? shown.uri) ?? preview?.uri ?? undefined)
        : undefined
      // A preview exists only where there is a client id, which is why the cast holds.
      const sentKey =
        preview && (preview.galleryImageKey ?? sentImageGalleryKey(clientId as string, preview.attachmentId))
      // A sent picture takes the same key in the list and in its payload, so `add` treats it as a
      // slot.
      this.add({
        ...{ key: sentKey ?? `${prefix}:attachment:${index}`, title: shown.name, url: '', groupKey, previewUri },
        payload: sentKey ? { ...payload, galleryImageKey: sentKey } : payload,
      })
    }
    for (const [index, media] of (message.media ?? []).entries()) {
      const title = mediaTitle(media)
      this.add({ key: `${prefix}:media:${index}`, title, url: '', payload: buildMediaPayload(media, title), groupKey })
    }
  }

  private addMarkdownImages(message: NormalizedMessage, prefix: string, groupKey: string): void {
    // The body of a card is not searched for pictures.
    if (message.brumeCard || message.systemCardType) return
    const { workdir, remoteHostId, sessionId } = this.place
    for (const [index, image] of collectMobileMarkdownImages(message.body).entries()) {
      const previewable = isMobileMarkdownImageDirectUrl(image.url)
      // An address that cannot be shown directly needs one made for the place of the conversation;
      // without that the picture is left out. Its number is still used, so the keys of later
      // pictures can have gaps.
      const url = previewable
        ? image.url
        : mobileMarkdownManagedImagePreviewUrl(image.url, workdir, message.key, remoteHostId, sessionId)
      if (!url) continue
      const title = mobileMarkdownImageTitle(url, image.alt)
      const payload = buildMediaPayload({ kind: 'image', url, title, previewable }, title)
      this.add({ key: `${prefix}:mdimg:${index}`, title, url, payload, groupKey })
    }
  }
}

function mediaTitle({ kind, title, url }: PayloadMedia): string {
  const fallback = () =>
    kind === 'video' ? payloadMediaKindLabel(kind) : i18n.t('message.renderer.imageFallbackTitle')
  // An address that ends in a slash has an empty last part and so gets the fallback.
  return title || url.split('/').at(-1) || fallback()
}

/** A picture of an input that the computer has not confirmed. Without a preview given, the phone's own is looked up. */
export function pendingSendGalleryImage(
  thumb: Pick<PendingSendThumb, 'key' | 'uri' | 'previewRef' | 'ossRef'>,
  previewUri: string | null | undefined,
  slot: number,
): GalleryImage | null {
  const known = getSentAttachmentThumbUri(thumb.previewRef ?? thumb.ossRef) ?? thumb.uri
  // Null is a preview given as absent and stops the lookup; undefined asks for it.
  const candidate = previewUri === undefined ? known : previewUri
  const isLocal = /^(?:file|ph|content|assets-library):\/\//.test(candidate ?? '')
  // A candidate that is neither one of the phone's own addresses nor directly showable is dropped.
  const preview = candidate && (isLocal || isDirectPreviewableMediaUrl(candidate)) ? candidate : undefined
  const isOnComputer = isDesktopLocalMediaUrl(thumb.ossRef)
  // The uploaded reference wins if it lies on the computer or can be shown directly. Otherwise the
  // preview stands in for it, and without either there is no picture.
  const url = isOnComputer || isDirectPreviewableMediaUrl(thumb.ossRef) ? thumb.ossRef : preview
  if (!url) return null
  const title = i18n.t('message.renderer.imageFallbackTitle')
  const media = buildMediaPayload({ kind: 'image', url, title, previewable: !isDesktopLocalMediaUrl(url) }, title)
  // The thumb's key becomes the slot key, so a picture attached twice appears twice.
  const payload = { ...media, galleryImageKey: thumb.key, galleryImageSlot: slot }
  return { key: thumb.key, title, url, payload, ...(preview && { previewUri: preview }) }
}

/** Everything that came with the messages of one row, files included. */
export function collectMobileMessageAttachmentPayloads(
  item: MessageRenderItem,
  place: ConversationPlace = {},
): MessagePayload[] {
  const payloads = messagesOf(item).flatMap((message): MessagePayload[] => [
    ...(message.attachments ?? []).map((attachment) =>
      buildAttachmentPayload(svgAttachmentForDisplay(attachment, message.key, place)),
    ),
    ...(message.media ?? []).map((media) => buildMediaPayload(media, media.title || payloadMediaKindLabel(media.kind))),
  ])
  // Payloads that are not media add a null, which equals no address of a picture.
  const urls = new Set(payloads.map((payload) => (payload.kind === 'media' ? payload.media.url : null)))
  // Brings in what the messages do not list as attachments, such as Markdown pictures and the
  // thumbs of a pending input.
  const others = collectMobileMessageGalleryImages([item], place).filter(({ url }) => !urls.has(url))
  return [...payloads, ...others.map(({ payload }) => payload)]
}

function messagesOf(item: MessageRenderItem): readonly NormalizedMessage[] {
  switch (item.type) {
    case 'message':
    case 'thinking':
      return [item.message]
    case 'tool_group':
      return item.tools
    case 'work_group':
      return item.children.flatMap(messagesOf)
    case 'subagent_group':
      return item.childItems.flatMap(messagesOf)
    // A pending input has no messages yet, so its pictures reach the payload list through the
    // gallery.
    default:
      return []
  }
}
