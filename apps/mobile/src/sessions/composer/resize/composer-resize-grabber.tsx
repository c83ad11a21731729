/*
 * Draws the small bar by which the open composer is pulled to another height, and offers the same
 * change without a drag. The pan gesture comes from the caller and is only attached here; arrow
 * keys and screen reader actions go to the caller's line-by-line callback instead. While hidden,
 * the handle stays mounted so that it can fade, but it is closed to touch, focus and screen
 * readers.
 */
import { type Ref, useEffect } from 'react'
import { View } from 'react-native'
import { GestureDetector, type PanGesture } from 'react-native-gesture-handler'
import Animated, { useAnimatedStyle, useSharedValue, withTiming } from 'react-native-reanimated'
import { useTranslation } from '@/i18n/use-translation'
import { keepFocusElsewhere } from '@/platform/touch/mouse-clicks'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { motionDuration, radius, spacing } from '@/theme/tokens'
import { easing, useMotionDuration } from '@/ui/motion/motion'
import type { ViewRef } from '@/ui/view-ref'

interface ComposerResizeGrabberProps {
  /**
   * Steers the fade and, at once, whether the handle can be touched or focused.
   */
  visible: boolean
  gesture: PanGesture
  /** By one line: what a screen reader asks for in place of a drag. */
  onAdjust: (lines: 1 | -1) => void
  /**
   * Points at the touch area, not at the thin bar in it.
   */
  measureRef?: Ref<ViewRef>
  testID?: string
}

/** The handle at the top of the open composer. */
export function ComposerResizeGrabber({ visible, gesture, onAdjust, measureRef, testID }: ComposerResizeGrabberProps) {
  const styles = useThemedStyles(createStyles)
  const { mode } = useTheme()
  const { t } = useTranslation()
  const duration = useMotionDuration(motionDuration.fast)
  // Starts at its final value, so a handle that is visible from the beginning does not fade in.
  const opacity = useSharedValue(visible ? 1 : 0)
  useEffect(() => {
    opacity.set(withTiming(visible ? 1 : 0, { duration, easing: visible ? easing.out : easing.in }))
  }, [visible, duration, opacity])
  const fade = useAnimatedStyle(() => ({ opacity: opacity.get() }))
  return (
    <Animated.View pointerEvents={visible ? 'box-none' : 'none'} aria-hidden={!visible} style={[styles.place, fade]}>
      <GestureDetector gesture={gesture}>
        <View
          ref={measureRef}
          {...keepFocusElsewhere}
          accessible={visible}
          accessibilityRole="adjustable"
          accessibilityLabel={t('composer.input.resize.label')}
          accessibilityHint={t('composer.input.resize.hint')}
          accessibilityActions={[
            { name: 'increment', label: t('composer.input.resize.increaseHeight') },
            { name: 'decrement', label: t('composer.input.resize.decreaseHeight') },
          ]}
          onKeyDown={({ nativeEvent: { key } }) => {
            // Up makes the composer one line taller and down one line shorter, as the two
            // accessibility actions do; other keys do nothing here.
            if (key === 'ArrowUp' || key === 'ArrowDown') onAdjust(key === 'ArrowUp' ? 1 : -1)
          }}
          tabIndex={visible ? 0 : -1}
          onAccessibilityAction={({ nativeEvent }) => onAdjust(nativeEvent.actionName === 'increment' ? 1 : -1)}
          style={styles.area}
          testID={testID}
        >
          <View style={[styles.bar, mode === 'dark' && styles.darkBar]} />
        </View>
      </GestureDetector>
    </Animated.View>
  )
}

/**
 * The area is 20 high, the same as the top padding that the input row adds while its card is open.
 * Change both together, or the handle will overlap the text or leave a gap.
 */
const createStyles = (colors: Palette) =>
  ({
    place: { position: 'absolute', top: 0, left: 0, right: 0, zIndex: 1 },
    area: {
      height: 20,
      // Clear of the card's round corners.
      marginHorizontal: spacing.xl,
      alignItems: 'center',
      justifyContent: 'center',
      borderRadius: radius.pill,
      outlineOffset: -2,
    },
    bar: { width: 32, height: 4, borderRadius: radius.pill, backgroundColor: colors.sheetGrabber },
    darkBar: { opacity: 0.62 },
  }) as const
