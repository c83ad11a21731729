import { ImageOff } from 'lucide-react-native'
import { useContext } from 'react'
import { StyleSheet, View, type ViewStyle } from 'react-native'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { Spinner } from '@/ui/notices/spinner'
import { DeviceImage } from '@/ui/pictures/device-image'
import { Text } from '@/ui/text/text'
import { buildMediaPayload } from '../../presentation/messages/message-payload'
import { mobileMarkdownImageTitle, mobileMarkdownInlineImageSize } from '../../rich-text/markdown/markdown-images'
import type { MobileMarkdownImage } from '../../rich-text/markdown/markdown-model'
import { MessageHeavyContentVisibilityContext } from '../list/use-message-visibility'
import { type PictureSize, useNaturalSize } from '../media/picture-size'
import { useShownPicture } from '../media/use-shown-picture'
import { MessageContentOpenButton } from '../payload/content-open-button'
import { MarkdownContext } from './markdown-context'

const MAX_HEIGHT = 320
const FIRST_SIZE: PictureSize = { width: 380, height: 220 }

/** As wide as the text allows, but neither enlarged nor higher than a part of the screen. */
function fitted({ width, height }: PictureSize): ViewStyle {
  const aspectRatio = width / height
  return { width: '100%', maxWidth: Math.min(width, MAX_HEIGHT * aspectRatio), aspectRatio }
}

interface MarkdownPictureProps {
  image: MobileMarkdownImage
  /** Where it is loaded from. */
  url: string
}

/** A picture that an answer shows. A touch opens it whole. */
export function MarkdownPicture({ image, url }: MarkdownPictureProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const facts = useContext(MarkdownContext)
  const wanted = useContext(MessageHeavyContentVisibilityContext)
  const title = mobileMarkdownImageTitle(image.url, image.alt)
  const media = { kind: 'image', url, title, previewable: /^https?:/i.test(url) } as const
  const [shown, noteFailed] = useShownPicture(media, { wanted })
  const [natural, noteLoaded] = useNaturalSize(url)
  if (!facts) return null
  const { onOpenPayload } = facts
  const isSized = image.width !== undefined || image.height !== undefined
  const size = isSized ? mobileMarkdownInlineImageSize(image) : fitted(natural ?? FIRST_SIZE)
  if (shown === 'failed')
    return (
      <View accessible accessibilityLabel={title} style={styles.missing} testID="message.markdownPictureMissing">
        <ImageOff size={iconSize.md} strokeWidth={iconStroke.regular} color={colors.textTertiary} />
        <Text numberOfLines={2} style={styles.words}>
          {title}
        </Text>
      </View>
    )
  return (
    <MessageContentOpenButton
      accessibilityLabel={title}
      onPress={onOpenPayload && (() => onOpenPayload(buildMediaPayload(media, title)))}
      style={[styles.frame, size]}
      testID="message.markdownPicture"
    >
      {shown === 'loading' ? (
        <Spinner size={iconSize.md} color={colors.textTertiary} />
      ) : (
        <DeviceImage
          accessibilityLabel={title}
          contentFit={isSized ? 'contain' : 'cover'}
          onError={noteFailed}
          onLoad={noteLoaded}
          style={styles.image}
          transition={160}
          uri={shown.uri}
        />
      )}
    </MessageContentOpenButton>
  )
}

const createStyles = (colors: Palette) =>
  ({
    frame: {
      alignItems: 'center',
      justifyContent: 'center',
      maxWidth: '100%',
      overflow: 'hidden',
      borderRadius: radius.control,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      backgroundColor: colors.chatCodeSurface,
    },
    image: { width: '100%', height: '100%' },
    missing: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm, maxWidth: '100%' },
    words: { ...textStyles.footnote, flexShrink: 1, color: colors.textSecondary },
  }) as const
