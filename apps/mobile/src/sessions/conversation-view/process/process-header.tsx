/*
 * Draws the touchable title row of a process block, with a status icon, the title and a chevron
 * that turns as the block opens. It holds no state of its own: whether it is expanded comes from
 * outside, and a press is only reported. A secondary header, one within another process, also
 * reports the heights of its row and its text, from which the enclosing block's rail is shortened.
 */
import { ChevronRight, Layers } from 'lucide-react-native'
import { memo, type ReactNode, useEffect } from 'react'
import { View } from 'react-native'
import Animated, { useAnimatedStyle, useSharedValue, withTiming } from 'react-native-reanimated'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, lineHeight, listDisclosureMotion, spacing, typeScale } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { easing, useMotionDuration } from '@/ui/motion/motion'
import { Spinner } from '@/ui/notices/spinner'
import { Text } from '@/ui/text/text'
import { PROCESS_HEADER_HEIGHT } from './process-footer-inset'

/**
 * Fixed, so that the title begins at the same place whether a spinner or an icon stands before it.
 */
export const STATUS_WIDTH = 14

export interface ProcessTitle {
  title: string
  /** In the place of the title's text. */
  titleContent?: ReactNode
  /**
   * Its presence also stretches the header to the full width and holds the title text to one line
   * that fills the free space.
   */
  titleAccessory?: ReactNode
  statusIcon?: ReactNode
}

interface ProcessHeaderProps extends ProcessTitle {
  running: boolean
  secondary: boolean
  expanded: boolean
  setRowHeight: (height: number) => void
  setTextHeight: (height: number) => void
  onPress: () => void
}

/** Stays as it is while only the work below it goes on, which it does several times a second. */
export const ProcessHeader = memo(function ProcessHeader(props: ProcessHeaderProps) {
  // The memo compares props by identity, so it helps only if callers pass the same functions and
  // nodes again. A titleContent or onPress created anew at each render would draw the header every
  // time.
  const { title, titleContent, titleAccessory, running, secondary, expanded, setRowHeight, setTextHeight } = props
  const { colors } = useTheme()
  const styles = useThemedStyles(createHeaderStyles)
  // A given icon wins, even in a secondary header. Without one, a secondary header has no icon
  // slot at all, also while it is running.
  const statusIcon =
    props.statusIcon ??
    (secondary ? null : running ? (
      <Spinner size={iconSize.sm} />
    ) : (
      <Layers size={iconSize.sm} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
    ))
  return (
    <Touchable
      accessibilityLabel={title}
      accessibilityState={{ expanded }}
      // Only a process within another one ends that one's rail. The rest are not measured, which would draw them again.
      onLayout={secondary ? ({ nativeEvent }) => setRowHeight(nativeEvent.layout.height) : undefined}
      onPress={props.onPress}
      testID={secondary ? 'message.processRecords' : 'message.teammateProcess'}
      style={[styles.header, titleAccessory ? styles.wide : null]}
    >
      {statusIcon ? <View style={styles.status}>{statusIcon}</View> : null}
      {titleContent ?? (
        <Text
          numberOfLines={titleAccessory ? 1 : undefined}
          onLayout={secondary ? ({ nativeEvent }) => setTextHeight(nativeEvent.layout.height) : undefined}
          style={[styles.title, secondary && styles.secondaryTitle, titleAccessory ? styles.filling : null]}
        >
          {title}
        </Text>
      )}
      {titleAccessory}
      <TurningChevron open={expanded} />
    </Touchable>
  )
})

const TurningChevron = memo(function TurningChevron({ open }: { open: boolean }) {
  const { colors } = useTheme()
  const duration = useMotionDuration(listDisclosureMotion.duration)
  // Starts at the angle for the present state, so a block that is mounted open shows 90 degrees
  // without turning first.
  const turn = useSharedValue(open ? 90 : 0)
  useEffect(() => {
    // The animation runs from the current angle: closing at 40 degrees turns back from 40 and
    // doesn't jump to 90.
    turn.value = withTiming(open ? 90 : 0, { duration, easing: easing.move })
  }, [turn, open, duration])
  const style = useAnimatedStyle(() => ({ transform: [{ rotate: `${turn.value}deg` }] }))
  return (
    <Animated.View style={style}>
      <ChevronRight aria-hidden size={iconSize.glyph} strokeWidth={iconStroke.regular} color={colors.textTertiary} />
    </Animated.View>
  )
})

/**
 * The minHeight and the line height of secondaryTitle match the values with which
 * useProcessFooterInset starts. If the caption line were 16, the first inset would be (44 - 16) /
 * 2 = 14, and measuring a one-line header would confirm it. Changing only one side makes the rail
 * move after layout.
 */
export const createHeaderStyles = (colors: Palette) =>
  ({
    header: {
      flexDirection: 'row',
      alignItems: 'center',
      alignSelf: 'flex-start',
      maxWidth: '100%',
      minHeight: PROCESS_HEADER_HEIGHT,
      gap: spacing.sm,
    },
    wide: { alignSelf: 'stretch' },
    status: { width: STATUS_WIDTH, height: 20, alignItems: 'center', justifyContent: 'center' },
    title: {
      flexShrink: 1,
      fontSize: typeScale.bodySmall,
      lineHeight: lineHeight.bodySmall,
      color: colors.textSecondary,
    },
    secondaryTitle: { fontSize: typeScale.footnote, lineHeight: lineHeight.caption },
    filling: { flex: 1 },
  }) as const
