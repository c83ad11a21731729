/*
 * Shows a picture together with the states around it: a spinner until it is displayed, a broken
 * picture sign once it fails. The outer component only gives the inner one a key, so that a
 * different picture starts with fresh state. The inner one moves from loading to displayed or
 * error on the image's own events and then passes these on to the caller. Placeholder and failure
 * sign are also exported for places that have no address to load yet, or none that works.
 */
import { ImageOff } from 'lucide-react-native'
import { type ComponentProps, useState } from 'react'
import { type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, motionDuration, radius } from '@/theme/tokens'
import { useMotionDuration } from '@/ui/motion/motion'
import { Spinner } from '@/ui/notices/spinner'
import { DeviceImage } from '@/ui/pictures/device-image'

/** Holds the place of a picture on its way. */
export function MessageImagePlaceholder({ style }: { style?: StyleProp<ViewStyle> }) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  return (
    <View
      accessible
      accessibilityLabel={t('message.renderer.loading')}
      accessibilityRole="progressbar"
      style={[styles.placeholder, style]}
      testID="message.mediaThumbLoading"
    >
      <Spinner size={iconSize.md} color={colors.textTertiary} />
    </View>
  )
}

/** In the place of a picture that can't be shown. */
export function MessageImageLost() {
  // Just the sign, without a box of its own: the parent has to centre it.
  const { colors } = useTheme()
  const { t } = useTranslation()
  return (
    <ImageOff
      accessibilityLabel={t('message.lightbox.loadFailed')}
      size={iconSize.xl}
      strokeWidth={iconStroke.thin}
      color={colors.textTertiary}
    />
  )
}

/**
 * The style is that of the surrounding frame, hence a view's and not an image's. The image itself
 * fills the frame at all times.
 */
interface MessageLoadingImageProps extends Omit<ComponentProps<typeof DeviceImage>, 'style'> {
  style?: StyleProp<ViewStyle>
}

/** A picture of a message. Says so while it loads, and when it cannot be shown. */
export function MessageLoadingImage(props: MessageLoadingImageProps) {
  // Each picture begins anew: what became of the one before says nothing of it.
  return <LoadingImage key={props.recyclingKey ?? props.uri} {...props} />
}

/**
 * onDisplay and onError are taken out of the props because both must change the state here first;
 * the remaining props go to the image untouched.
 */
function LoadingImage({ style, onDisplay, onError, ...image }: MessageLoadingImageProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  // An error takes the image off the tree, so no later event can leave that state; only a new key
  // does. As recyclingKey goes before uri there, a new uri under the same recyclingKey keeps the
  // state.
  const [state, setState] = useState<'loading' | 'displayed' | 'error'>('loading')
  const transition = useMotionDuration(motionDuration.fast)
  // Placeholder and image fill the same frame, and the image comes second, so it is drawn over the
  // placeholder. It has to be mounted while loading, or it would never report that it is
  // displayed.
  return (
    <View style={[styles.frame, style]}>
      {state === 'loading' ? <MessageImagePlaceholder style={StyleSheet.absoluteFill} /> : null}
      {state === 'error' ? (
        <View
          accessible
          accessibilityLabel={t('message.lightbox.loadFailed')}
          style={[styles.placeholder, StyleSheet.absoluteFill]}
        >
          <ImageOff size={iconSize.xl} strokeWidth={iconStroke.thin} color={colors.textTertiary} />
        </View>
      ) : (
        <DeviceImage
          transition={transition}
          {...image}
          onDisplay={() => {
            setState('displayed')
            onDisplay?.()
          }}
          onError={(event) => {
            // Replaces the image by the sign even when the caller gives no onError.
            setState('error')
            onError?.(event)
          }}
          style={StyleSheet.absoluteFill}
        />
      )}
    </View>
  )
}

const createStyles = (colors: Palette) =>
  ({
    frame: { overflow: 'hidden', borderRadius: radius.container },
    placeholder: {
      alignItems: 'center',
      justifyContent: 'center',
      borderRadius: radius.container,
      backgroundColor: colors.surfaceChip,
    },
  }) as const
