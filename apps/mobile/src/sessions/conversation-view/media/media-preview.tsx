import { Image } from 'expo-image'
import { AudioLines, ImageOff, Play } from 'lucide-react-native'
import { useContext, useEffect, useState } from 'react'
import { StyleSheet, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { Spinner } from '@/ui/spinner'
import { Text } from '@/ui/text'
import type { MessageContentLayout } from '../../message-content-layout'
import type { PayloadMedia } from '../../presentation/payload-media'
import { MessageHeavyContentVisibilityContext } from '../list/use-message-visibility'
import { ContentOpenButton } from '../payload/content-open-button'
import type { MessageRowActions } from '../row-actions'

interface MediaPreviewProps {
  label: string
  layout: MessageContentLayout
  media: PayloadMedia
  /** A copy on this phone, shown before anything is fetched. */
  localUri?: string | null
  onOpen?: () => void
  onResolveRemoteMedia?: MessageRowActions['onResolveRemoteMedia']
  onImageError?: () => void
  variant: 'attachment' | 'card'
}

type Shown = { uri: string } | 'loading' | 'failed'

/** A picture, film or recording in its small form. It is fetched once its row is on screen. */
export function MediaPreview(props: MediaPreviewProps) {
  const { label, layout, media, localUri, onOpen, onResolveRemoteMedia, onImageError, variant } = props
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const mayLoad = useContext(MessageHeavyContentVisibilityContext)
  const direct = localUri ?? (media.previewable || /^(https?|data|file|blob):/i.test(media.url) ? media.url : null)
  const [shown, setShown] = useState<Shown>(direct ? { uri: direct } : 'loading')
  const { kind, url, previewable } = media
  const isImage = kind === 'image'
  useEffect(() => {
    if (direct) return setShown({ uri: direct })
    if (!mayLoad || !isImage) return
    if (!onResolveRemoteMedia) return setShown('failed')
    const request = new AbortController()
    onResolveRemoteMedia({ kind, url, previewable }, { signal: request.signal }).then(
      (resolved) => request.signal.aborted || setShown({ uri: resolved.url }),
      () => request.signal.aborted || setShown('failed'),
    )
    return () => request.abort()
  }, [direct, mayLoad, isImage, kind, url, previewable, onResolveRemoteMedia])

  const size =
    variant === 'attachment'
      ? { width: layout.imagePreviewWidth, height: layout.imagePreviewHeight }
      : { width: layout.mediaPreviewWidth, minHeight: layout.mediaPlaceholderMinHeight }
  const Glyph = kind === 'audio' ? AudioLines : Play
  return (
    <ContentOpenButton accessibilityLabel={label} onPress={onOpen} style={[styles.frame, size]}>
      {!isImage ? (
        <View style={styles.player}>
          <Glyph size={iconSize.xl} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
          <Text numberOfLines={2} style={styles.label}>
            {label}
          </Text>
        </View>
      ) : typeof shown === 'object' ? (
        <Image
          accessibilityLabel={label}
          contentFit="cover"
          onError={() => {
            setShown('failed')
            onImageError?.()
          }}
          source={shown}
          style={styles.image}
          transition={160}
        />
      ) : shown === 'failed' ? (
        <ImageOff
          accessibilityLabel={t('message.lightbox.loadFailed')}
          size={iconSize.xl}
          strokeWidth={iconStroke.thin}
          color={colors.textTertiary}
        />
      ) : (
        <Spinner size={iconSize.md} color={colors.textTertiary} />
      )}
    </ContentOpenButton>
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
    image: { width: '100%', height: '100%' },
    player: { alignItems: 'center', gap: spacing.xs, padding: spacing.md },
    label: { ...textStyles.caption, color: colors.textSecondary },
  }) as const
