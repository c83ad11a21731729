/*
 * Shows the suggested prompt as a card that can be pressed or swiped away. The drag lives in
 * shared values on the UI thread: activation notes where the card is, updates move it, and release
 * sends it back or out. Only when the way out has run to its end is the owner told, on the React
 * Native thread.
 */
import { Sparkles } from 'lucide-react-native'
import { useRef } from 'react'
import { StyleSheet } from 'react-native'
import { GestureDetector, usePanGesture } from 'react-native-gesture-handler'
import Animated, { cancelAnimation, useAnimatedStyle, useSharedValue, withTiming } from 'react-native-reanimated'
import { scheduleOnRN } from 'react-native-worklets'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, motionDuration, radius, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { easing, useMotionDuration } from '@/ui/motion/motion'
import { Text } from '@/ui/text/text'
import { swipeDismisses } from './swipe-dismisses'

interface RecommendationProps {
  prompt: string
  accessibilityLabel: string
  onPress: () => void
  onDismiss: () => void
}

/** What the user may want to say next; a swipe to either side puts it away. */
export function PromptRecommendation({ prompt, accessibilityLabel, onPress, onDismiss }: RecommendationProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const leaveMs = useMotionDuration(motionDuration.fast)
  const returnMs = useMotionDuration(motionDuration.base)
  const offset = useSharedValue(0)
  const start = useSharedValue(0)
  const width = useSharedValue(0)
  const isLeaving = useSharedValue(false)
  // Keeps `onDismiss` to one call in the life of this card.
  const dismissed = useRef(false)
  const dismiss = () => {
    if (dismissed.current) return
    dismissed.current = true
    onDismiss()
  }
  const gesture = usePanGesture({
    activeOffsetX: [-SLOP, SLOP],
    failOffsetY: [-SLOP, SLOP],
    onActivate: () => {
      'worklet'
      if (isLeaving.value) return
      // A card still sliding back can be caught again: caught at 20 and dragged by 15 it stands at
      // 35, without a jump to 15.
      cancelAnimation(offset)
      start.value = offset.value
    },
    onUpdate: (event) => {
      'worklet'
      if (!isLeaving.value) offset.value = start.value + event.translationX
    },
    onDeactivate: (event) => {
      'worklet'
      if (isLeaving.value) return
      // A canceled gesture brings the card back however far it was moved.
      if (event.canceled || !swipeDismisses(offset.value, event.velocityX, width.value)) {
        offset.value = withTiming(0, { duration: returnMs, easing: easing.out })
        return
      }
      // Set before the animation starts, so that a new touch can neither stop the card nor move it
      // on its way out.
      isLeaving.value = true
      // It leaves by its full width on the side where it already is: from -100 at width 400 it
      // goes to -400.
      const away = offset.value < 0 ? -width.value : width.value
      offset.value = withTiming(away, { duration: leaveMs, easing: easing.in }, (finished) => {
        'worklet'
        // The callback runs in a worklet, where `dismiss` can't be called directly. `finished` is
        // false when the animation was interrupted.
        if (finished) scheduleOnRN(dismiss)
      })
    },
  })
  const moved = useAnimatedStyle(() => ({ transform: [{ translateX: offset.value }] }))
  return (
    <GestureDetector gesture={gesture} touchAction="pan-y">
      <Animated.View
        style={moved}
        onLayout={({ nativeEvent }) => {
          // The measured width serves both the swipe limit and the distance of leaving.
          width.value = nativeEvent.layout.width
        }}
      >
        <Touchable
          accessibilityLabel={accessibilityLabel}
          onPress={onPress}
          style={styles.card}
          testID="session.promptRecommendation"
        >
          <Sparkles size={iconSize.md} strokeWidth={iconStroke.regular} color={colors.statusAccent} />
          <Text numberOfLines={2} style={styles.text}>
            {prompt}
          </Text>
        </Touchable>
      </Animated.View>
    </GestureDetector>
  )
}

/**
 * Ten points sideways start the drag, while ten up or down make it fail, which leaves vertical
 * movement to scrolling and small movements to a press.
 */
const SLOP = 10

const createStyles = (colors: Palette) =>
  ({
    card: {
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.md,
      minHeight: 44,
      paddingVertical: spacing.sm,
      paddingHorizontal: spacing.lg,
      borderRadius: radius.container,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      backgroundColor: colors.surfaceElevated,
    },
    text: { ...textStyles.bodySmall, flexShrink: 1, color: colors.textPrimary },
  }) as const
