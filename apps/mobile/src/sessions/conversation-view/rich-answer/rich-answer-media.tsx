/*
 * Shows an image, video or audio node, using the surrounding markdown and file contexts to turn
 * its source into a URL. Sources pass a chain of early exits before the preview: no source, media
 * that is not public, a YouTube video, and a source without a usable URL. The preview itself waits
 * until the width is measured, because its size depends on that.
 */
import { useContext, useState } from 'react'
import { View } from 'react-native'
import { isDirectPreviewableMediaUrl } from '@/files/transfers/media-urls'
import { Text } from '@/ui/text/text'
import { buildMediaPayload } from '../../presentation/messages/message-payload'
import { ChatFilePathContext } from '../../rich-text/links/chat-file-path-context'
import {
  mobileMarkdownImageUrlForWorkdir,
  mobileMarkdownManagedImagePreviewUrl,
} from '../../rich-text/markdown/markdown-images'
import { youtubeVideo } from '../../rich-text/markdown/video-links'
import { richVisualStyle } from '../../rich-text/rich-answers/rich-answer-style'
import { richMarkdown, richMediaSource } from '../../rich-text/rich-answers/rich-answer-text'
import { richString } from '../../rich-text/rich-answers/rich-answer-values'
import { MarkdownBodyBase } from '../markdown/markdown-body-base'
import { MarkdownContext } from '../markdown/markdown-context'
import { MediaPreview } from '../media/media-preview'
import { VideoSitePreview } from '../media/video-site-preview'
import type { RichNodeProps } from './rich-document-context'

/**
 * Sources with these schemes are taken as URLs already; others are resolved against the work
 * directory, host and session.
 */
const USED_AS_IT_IS = /^(https?|zqt-audio|zqt-video|zephyn-media):\/\//

/** A picture, film or recording within an answer. */
export function RichAnswerMedia({ node }: RichNodeProps) {
  const facts = useContext(MarkdownContext)
  const files = useContext(ChatFilePathContext)
  const [width, setWidth] = useState(0)
  const source = richMediaSource(node)
  const kind = node.kind
  if (!facts || !source || (kind !== 'image' && kind !== 'video' && kind !== 'audio')) return null
  const alt = richString(node, 'alt')
  const isWeb = /^https?:/.test(source)
  // This stands before any resolving, so where just public media may show, a local source ends as
  // its alt text, its label or a plain mark.
  if (facts.publicMediaOnly && !isWeb) return <Text>{alt || richString(node, 'label') || '◇'}</Text>
  const siteVideo = kind === 'video' ? youtubeVideo(source) : null
  if (siteVideo) return <VideoSitePreview key={siteVideo.embed} video={siteVideo} title={alt || kind} />
  const resolve = kind === 'video' ? mobileMarkdownImageUrlForWorkdir : mobileMarkdownManagedImagePreviewUrl
  const url = USED_AS_IT_IS.test(source)
    ? source
    : resolve(source, files?.workdir, facts.imageCacheKey, files?.remoteHostId, files?.sessionId)
  // Without a URL the node falls back to its markdown form.
  if (!url) return <MarkdownBodyBase text={richMarkdown(node) ?? ''} />

  const title = alt || kind
  const media = { kind, url, title, previewable: isDirectPreviewableMediaUrl(url) }
  const style = richVisualStyle(node)
  const { layout, onOpenPayload } = facts
  // Without a width in the style, the picture stops at the preview width: 240 in a space of 320.
  // With one, it fills the measured space, since the box around it already has the asked width.
  const imageWidth = style.width === undefined ? Math.min(layout.imagePreviewWidth, width) : width
  const aspect = layout.imagePreviewHeight / layout.imagePreviewWidth
  const numberOr = (value: unknown, otherwise: number) => (typeof value === 'number' ? value : otherwise)
  // The node's box drops its height limits for media, so they are applied here, to the picture
  // alone. For a preview of 240 by 180, a picture 160 wide becomes 120 high; `maxHeight` wins over
  // `minHeight`.
  const imageHeight = Math.min(
    numberOr(style.maxHeight, Number.POSITIVE_INFINITY),
    Math.max(numberOr(style.minHeight, 0), numberOr(style.height, imageWidth * aspect)),
  )
  const playerSize = {
    width: Math.min(layout.mediaPreviewWidth, width),
    minHeight: layout.mediaPlaceholderMinHeight,
  }
  // The preview's key joins device, session, node and URL, so a change in one of them mounts a
  // fresh preview.
  return (
    <View onLayout={({ nativeEvent }) => setWidth(nativeEvent.layout.width)} style={{ minWidth: 0 }}>
      {width > 0 ? (
        <MediaPreview
          key={JSON.stringify([files?.deviceId, files?.sessionId, node.id, url])}
          label={title}
          layout={layout}
          media={media}
          onOpen={onOpenPayload && (() => onOpenPayload(buildMediaPayload(media, title)))}
          size={kind === 'image' ? { width: imageWidth, height: imageHeight } : playerSize}
          variant={kind === 'image' ? 'attachment' : 'card'}
        />
      ) : null}
    </View>
  )
}
