/*
 * Draws a small blurred pill with an icon, a one-line label and optional extra content. It holds
 * no state, and its colour and style builders are exported so that other views can share the look.
 */
import { Sparkles } from 'lucide-react-native'
import { memo, type ReactNode } from 'react'
import { View } from 'react-native'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { BlurBackdrop, FLOATING_CHROME_BLUR_INTENSITY } from '@/ui/sheets/blur-backdrop'
import { Text } from '@/ui/text/text'

interface ComposerActivityPillProps {
  /**
   * Cut off after one line when space is short.
   */
  label: string
  /** Read out when it changes. */
  live?: boolean
  /** Behind the label, as how often something was tried. */
  children?: ReactNode
}

/** Says in a few words above the composer what is going on. The figures beside it change several times a second. */
export const ComposerActivityPill = memo(function ComposerActivityPill(props: ComposerActivityPillProps) {
  const { label, live = false, children } = props
  const { colors } = useTheme()
  const styles = useThemedStyles(makeComposerActivityPillStyles)
  // Touches pass through the pill to whatever lies beneath. The backdrop comes first so that the
  // icon and text are painted over it.
  return (
    <View pointerEvents="none" style={styles.composerActivityPill}>
      <BlurBackdrop
        intensity={FLOATING_CHROME_BLUR_INTENSITY}
        overlayColor={composerActivityPillOverlayColor(colors)}
        style={styles.composerActivityPillBackdrop}
      />
      <View>
        <Sparkles size={iconSize.sm} strokeWidth={iconStroke.regular} color={colors.statusAccent} />
      </View>
      <Text
        accessibilityLiveRegion={live ? 'polite' : 'none'}
        numberOfLines={1}
        style={styles.composerActivityStatusText}
      >
        {label}
      </Text>
      {children}
    </View>
  )
})

export const composerActivityPillOverlayColor = (colors: Palette) => colors.surfaceTranslucent

/**
 * Must stay a plain function of the palette, as `useThemedStyles` is given it to build the styles.
 */
export const makeComposerActivityPillStyles = (colors: Palette) => {
  // Shared by label and progress text, which differ only in shrinking: the label gives way, and
  // the figures keep their full width.
  const text = {
    fontSize: textStyles.footnote.fontSize,
    lineHeight: textStyles.caption.lineHeight,
    fontWeight: fontWeight.medium,
    color: colors.statusAccent,
  }
  return {
    composerActivityStatus: {
      minHeight: 44,
      flexDirection: 'row',
      alignItems: 'center',
      justifyContent: 'space-between',
      paddingHorizontal: spacing.xs,
    },
    composerActivityPill: {
      flexDirection: 'row',
      alignItems: 'center',
      gap: 6,
      flexShrink: 1,
      marginRight: spacing.sm,
      paddingHorizontal: spacing.sm,
      paddingVertical: spacing.xs,
      borderRadius: radius.pill,
    },
    composerActivityPillBackdrop: { borderRadius: radius.pill, overflow: 'hidden' },
    composerActivityStatusText: { ...text, flexShrink: 1 },
    composerActivityProgressText: { ...text, flexShrink: 0 },
  } as const
}
