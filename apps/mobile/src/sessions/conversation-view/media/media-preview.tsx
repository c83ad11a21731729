/*
 * Draws one piece of media as a button: a picture by itself, a film or recording as an icon with
 * its label. For a picture, useShownPicture gives the state to draw: a source, a failure, or
 * neither yet, which shows the placeholder. The visibility context decides whether fetching is
 * wanted. The size a picture reports on loading flows back through useAttachmentSize into the
 * frame around it.
 */
import { AudioLines, Play } from 'lucide-react-native'
import { useContext } from 'react'
import { StyleSheet, View, type ViewStyle } from 'react-native'
import type { PayloadMedia } from 'tamber-shared/tool-calls/tool-result-payload'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { Text } from '@/ui/text/text'
import type { MessageContentLayout } from '../../message-content-layout'
import { MessageHeavyContentVisibilityContext } from '../list/use-message-visibility'
import { MessageContentOpenButton } from '../payload/content-open-button'
import { MessageImageLost, MessageImagePlaceholder, MessageLoadingImage } from './message-loading-image'
import { useAttachmentSize } from './picture-size'
import { useShownPicture } from './use-shown-picture'

interface MediaPreviewProps {
  label: string
  layout: MessageContentLayout
  media: PayloadMedia
  /** A copy on this phone, shown before anything is fetched. */
  localUri?: string | null
  /** Where the place is given; otherwise a picture takes what it needs. */
  size?: ViewStyle
  onOpen?: () => void
  /**
   * Called in addition to the preview's own handling, which shows the failure whether or not this
   * is given.
   */
  onImageError?: () => void
  /**
   * Decides the frame only where no size is given: 'attachment' follows the picture's proportions,
   * 'card' has the layout's fixed width and least height.
   */
  variant: 'attachment' | 'card'
}

/** A picture, film or recording in its small form. It is fetched once its row is on screen. */
export function MediaPreview(props: MediaPreviewProps) {
  const { label, layout, media, localUri, onOpen, onImageError, variant } = props
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const mayLoad = useContext(MessageHeavyContentVisibilityContext)
  const { kind } = media
  const isImage = kind === 'image'
  // An object holds the uri to draw and 'failed' the end of the attempts; anything else counts as
  // still on its way. A local copy is passed along so that it can be shown first.
  const [shown, noteFailed] = useShownPicture(media, { wanted: mayLoad, localUri })

  // Called for each kind, as hooks must be, though the room is used by attachments alone. It is
  // remembered under media.url and not under the uri drawn, which may be a local copy.
  const [room, noteLoaded] = useAttachmentSize(layout, media.url)
  const card = { width: layout.mediaPreviewWidth, minHeight: layout.mediaPlaceholderMinHeight }
  // A given size wins over the variant. The picture is then cropped to fill it ('cover'); in the
  // other two cases it is shown whole ('contain').
  const size = props.size ?? (variant === 'attachment' ? room : card)
  // Used only when the media is not a picture, so whatever is not audio gets the play sign.
  const Glyph = kind === 'audio' ? AudioLines : Play
  return (
    <MessageContentOpenButton accessibilityLabel={label} onPress={onOpen} style={[styles.frame, size]}>
      {!isImage ? (
        <View style={styles.player}>
          <Glyph size={iconSize.xl} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
          <Text numberOfLines={2} style={styles.label}>
            {label}
          </Text>
        </View>
      ) : typeof shown === 'object' ? (
        <MessageLoadingImage
          accessibilityLabel={label}
          contentFit={props.size ? 'cover' : 'contain'}
          onLoad={noteLoaded}
          onError={() => {
            // The hook is told before the caller, so it can settle what is shown next.
            noteFailed()
            onImageError?.()
          }}
          uri={shown.uri}
          style={styles.image}
        />
      ) : shown === 'failed' ? (
        <MessageImageLost />
      ) : (
        <MessageImagePlaceholder style={styles.image} />
      )}
    </MessageContentOpenButton>
  )
}

const createStyles = (colors: Palette) =>
  ({
    frame: {
      alignItems: 'center',
      justifyContent: 'center',
      overflow: 'hidden',
      borderRadius: radius.control,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      backgroundColor: colors.surfaceListRow,
    },
    // The frame cuts its corners.
    image: { width: '100%', height: '100%', borderRadius: 0 },
    player: { alignItems: 'center', gap: spacing.xs, padding: spacing.md },
    label: { ...textStyles.caption, color: colors.textSecondary },
  }) as const
