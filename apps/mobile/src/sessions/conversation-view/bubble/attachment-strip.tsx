/*
 * Lays out the attachments of a message as a wrapping row of pictures with file chips below, on
 * the side where the message stands. Each attachment first passes through the SVG step, and the
 * result is then split into pictures and files. A picture that has a kept copy from this phone is
 * shown and opened from that copy, but its errors are reported under its original address. The
 * chip can also be used by itself, and takes its title and spoken label from the same payload
 * summary.
 */
import { useContext } from 'react'
import { StyleSheet, View } from 'react-native'
import { withKeys } from '@/lib/with-keys'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { FileTypeIcon } from '@/ui/pictures/file-type-icon'
import { Text } from '@/ui/text/text'
import { partitionMessageAttachments, svgAttachmentForDisplay } from '../../conversation/messages/message-attachments'
import type { MessageContentLayout } from '../../message-content-layout'
import {
  applySentAttachmentThumbOverlay,
  useSentAttachmentThumbsVersion,
} from '../../outbox/attachments/sent-attachment-thumbs'
import { summarizeMessagePayloadPreview } from '../../presentation/media/payload-summary'
import {
  buildAttachmentPayload,
  buildFilePayload,
  type MessageAttachment,
  type MessagePayload,
} from '../../presentation/messages/message-payload'
import { ChatFilePathContext } from '../../rich-text/links/chat-file-path-context'
import { MediaPreview } from '../media/media-preview'
import { MessageContentOpenButton } from '../payload/content-open-button'

interface AttachmentStripProps {
  /** Of the message that they came with. */
  messageKey: string
  attachments: readonly MessageAttachment[]
  /**
   * Moves the whole strip and also the pictures within their wrapped rows.
   */
  align: 'left' | 'right'
  layout: MessageContentLayout
  /**
   * Left out, the pictures and chips get no press handler at all.
   */
  onOpen?: (payload: MessagePayload) => void
  /** The picture at this address could not be drawn. */
  onImageError?: (url: string) => void
}

/** What was sent along with a message: pictures first, then files. */
export function AttachmentStrip(props: AttachmentStripProps) {
  const { attachments, messageKey, align, layout, onOpen, onImageError } = props
  // Outside a provider there is no place, and an empty object stands in for it.
  const place = useContext(ChatFilePathContext) ?? {}
  // What was sent from this phone is shown from it.
  useSentAttachmentThumbsVersion()
  // The SVG step comes before the split, so an attachment is sorted by the form in which it will
  // be shown, not by the one in which it came.
  const { imageAttachments: images, fileAttachments: files } = partitionMessageAttachments(
    attachments.map((attachment) => svgAttachmentForDisplay(attachment, messageKey, place)),
  )
  const side = align === 'right' ? 'flex-end' : 'flex-start'
  // Gives back a handler for one attachment, or undefined when onOpen is missing, so that the
  // children can tell that there is nothing to open.
  const open = (attachment: MessageAttachment) => onOpen && (() => onOpen(buildAttachmentPayload(attachment)))
  return (
    <View style={{ gap: layout.attachmentGap, alignSelf: side, alignItems: side }}>
      {images.length > 0 ? (
        <View style={{ flexDirection: 'row', flexWrap: 'wrap', gap: layout.attachmentGap, justifyContent: side }}>
          {withKeys(images, ({ uri, name }) => uri ?? name).map(({ key, item: image }) => {
            // The very same object coming back means that no copy is kept, hence the comparison by
            // identity below. With a copy, its address goes to localUri and the copy is what
            // opens; the url stays that of the sent image.
            const kept = applySentAttachmentThumbOverlay(image)
            return (
              <MediaPreview
                key={key}
                label={image.name}
                layout={layout}
                media={{ kind: 'image', url: image.uri ?? '', previewable: image.previewable }}
                localUri={kept === image ? null : kept.uri}
                onOpen={open(kept)}
                onImageError={onImageError && (() => onImageError(image.uri ?? ''))}
                variant="attachment"
              />
            )
          })}
        </View>
      ) : null}
      {withKeys(files, ({ path, name }) => path ?? name).map(({ key, item: file }) => (
        <FileChip key={key} layout={layout} name={file.name} path={file.path} onOpen={open(file)} />
      ))}
    </View>
  )
}

interface FileChipProps {
  layout: MessageContentLayout
  name: string
  /**
   * May be missing; the payload then gets an empty path, and the icon goes by the name.
   */
  path?: string
  onOpen?: () => void
  presentationOnly?: boolean
}

/**
 * The summary may be absent: the title then falls back to the name, and the spoken label is the
 * name alone, with the leading space trimmed away.
 */
export function FileChip({ layout, name, path, onOpen, presentationOnly }: FileChipProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const summary = summarizeMessagePayloadPreview(buildFilePayload(name, path ?? ''))
  return (
    <MessageContentOpenButton
      accessibilityLabel={`${summary?.actionLabel ?? ''} ${name}`.trim()}
      onPress={onOpen}
      presentationOnly={presentationOnly}
      style={[styles.chip, { maxWidth: layout.fileChipMaxWidth, minHeight: layout.fileChipMinHeight }]}
      testID="message.fileChip"
    >
      <View style={[styles.icon, { width: layout.fileChipIconWidth }]}>
        <FileTypeIcon
          name={name || path || ''}
          size={iconSize.sm}
          strokeWidth={iconStroke.regular}
          color={colors.textSecondary}
        />
      </View>
      <Text numberOfLines={1} style={styles.name}>
        {summary?.title ?? name}
      </Text>
    </MessageContentOpenButton>
  )
}

/**
 * The chip has padding on its right only, because on the left the icon is centred in a column
 * whose width comes from the layout. The name may shrink, so a long one is cut to one line within
 * the chip's greatest width.
 */
const createStyles = (colors: Palette) =>
  ({
    chip: {
      flexDirection: 'row',
      alignItems: 'center',
      paddingRight: spacing.md,
      borderRadius: radius.control,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
    },
    icon: { alignItems: 'center' },
    name: { ...textStyles.footnote, flexShrink: 1, color: colors.textPrimary },
  }) as const
