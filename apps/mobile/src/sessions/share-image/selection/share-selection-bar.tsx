/*
 * Lays out the bar with a way out, the number of ticked messages and the share button. It measures
 * its own width and puts the button below the texts when the room, set against the user's font
 * size, gets too small. It holds no selection itself: count and busy come in from outside, and
 * both buttons only call back.
 */
import { Share, X } from 'lucide-react-native'
import { type ReactNode, useState } from 'react'
import { useWindowDimensions, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { HomeHeaderGlassButton } from '@/ui/buttons/header-glass-button'
import { Touchable } from '@/ui/buttons/touchable'
import { Spinner } from '@/ui/notices/spinner'
import { Text } from '@/ui/text/text'

/**
 * In points at font scale 1; below it the bar stacks.
 */
const NARROW = 360

interface ShareSelectionBarProps {
  busy: boolean
  /** How many messages are ticked. */
  count: number
  /**
   * Can be called while a picture is being made, since the cancel button is not disabled by busy.
   */
  onCancel: () => void
  onShare: () => void
}

/** Stands where the composer does while messages are ticked. */
export function ShareSelectionBar({ busy, count, onCancel, onShare }: ShareSelectionBarProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const window = useWindowDimensions()
  // Null until the first layout has been measured; the window's width stands in for it so long.
  const [width, setWidth] = useState<number | null>(null)
  // Larger letters count like a narrower bar. At 390 points and font scale 1 the value is 390 and
  // all stands in one row; at font scale 1.3 it is 300, and the bar stacks.
  const isStacked = (width ?? window.width) / window.fontScale < NARROW
  // With nothing ticked there is nothing to draw, and while busy a second press must not ask for
  // another picture.
  const disabled = busy || count === 0
  const label = t('session.shareImage.share')
  return (
    <View
      onLayout={({ nativeEvent }) => setWidth(nativeEvent.layout.width)}
      style={[styles.bar, isStacked && styles.stacked]}
      testID="session.shareImage.bar"
    >
      <View style={[styles.summary, isStacked && styles.wide]}>
        <HomeHeaderGlassButton
          accessibilityLabel={t('session.shareImage.cancel')}
          onPress={onCancel}
          testID="session.shareImage.cancel"
        >
          <X size={iconSize.action} strokeWidth={iconStroke.regular} color={colors.textPrimary} />
        </HomeHeaderGlassButton>
        <View style={styles.texts}>
          <Text numberOfLines={1} style={styles.title}>
            {t('session.shareImage.title')}
          </Text>
          <Text numberOfLines={1} style={styles.subtitle}>
            {t('session.shareImage.subtitle', { count })}
          </Text>
        </View>
      </View>
      <View style={isStacked && styles.trailing}>
        <ShareImageNativeButton label={label} disabled={disabled} onPress={onShare}>
          <Touchable
            accessibilityLabel={label}
            accessibilityState={{ busy }}
            disabled={disabled}
            onPress={onShare}
            style={styles.share}
            testID="session.shareImage.share"
          >
            {busy ? (
              <Spinner size={iconSize.md} color={colors.ctaText} />
            ) : (
              <Share size={iconSize.md} strokeWidth={iconStroke.regular} color={colors.ctaText} />
            )}
            <Text numberOfLines={1} style={styles.shareText}>
              {busy ? t('session.shareImage.generating') : label}
            </Text>
          </Touchable>
        </ShareImageNativeButton>
      </View>
    </View>
  )
}

interface ShareImageNativeButtonProps {
  label: string
  disabled: boolean
  /**
   * The same callback that the wrapped Touchable gets. Here the children carry label, disabled
   * state and press themselves, so only they are read, and the button works without any wrapper
   * around it.
   */
  onPress: () => void
  children: ReactNode
}

/** The place for a button of the platform's own; neither Android nor a browser has one. */
export const ShareImageNativeButton = ({ children }: ShareImageNativeButtonProps): ReactNode => children

/**
 * The zero minWidth lets the texts shrink and be cut to one line instead of pushing the share
 * button out. In the stacked column flex would act on the height, so wide sets it to 0 and takes
 * the full width instead.
 */
const createStyles = (colors: Palette) =>
  ({
    bar: { flexDirection: 'row', alignItems: 'center', gap: spacing.md, minHeight: 64 },
    stacked: { flexDirection: 'column', alignItems: 'stretch', gap: spacing.sm },
    summary: { flex: 1, flexDirection: 'row', alignItems: 'center', gap: spacing.xs, minWidth: 0 },
    wide: { flex: 0, width: '100%' },
    trailing: { alignSelf: 'flex-end' },
    texts: { flex: 1, minWidth: 0 },
    title: { ...textStyles.bodySmall, fontWeight: fontWeight.semibold, color: colors.textPrimary },
    subtitle: { ...textStyles.footnote, color: colors.textSecondary },
    share: {
      flexDirection: 'row',
      alignItems: 'center',
      justifyContent: 'center',
      gap: spacing.sm,
      minHeight: 44,
      minWidth: 112,
      paddingHorizontal: spacing.lg,
      borderRadius: radius.pill,
      backgroundColor: colors.cta,
    },
    shareText: { ...textStyles.bodySmall, fontWeight: fontWeight.medium, color: colors.ctaText },
  }) as const
