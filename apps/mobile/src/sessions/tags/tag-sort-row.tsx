/*
 * Draws a sortable row and the handle that carries it. After a long press the handle writes the
 * finger's travel into dragY on the UI thread, where the animated style of each row reads it
 * together with the scroll and the place the drag began. The carried row follows the finger and
 * the rows it has passed shift by one row height. The order itself is left to the callbacks, which
 * run on the React Native thread.
 */
import { GripVertical } from 'lucide-react-native'
import type { ReactNode } from 'react'
import { View } from 'react-native'
import { GestureDetector, usePanGesture } from 'react-native-gesture-handler'
import Animated, { ReduceMotion, useAnimatedStyle, withTiming } from 'react-native-reanimated'
import { scheduleOnRN } from 'react-native-worklets'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke, motionDuration } from '@/theme/tokens'
import { mobileInteractionStyles } from '@/ui/buttons/interaction-styles'
import { easing } from '@/ui/motion/motion'
import { TAG_ROW_HEIGHT, tagLandingIndex } from './tag-landing'
import type { TagDrag } from './use-tag-drag'

const HOLD_MS = 380
/**
 * Used for the rows that make room. The carried row gets its offset without an animation, or it
 * would lag behind the finger.
 */
const GLIDE = { duration: motionDuration.fast, easing: easing.move, reduceMotion: ReduceMotion.System }

interface SortRowProps extends Pick<TagDrag, 'motion' | 'dragY' | 'dragScroll'> {
  index: number
  children: ReactNode
}

/** A row that follows the finger, or makes room for the one that does. */
export function TagSortRow({ index, motion, dragY, dragScroll, children }: SortRowProps) {
  const { colors } = useTheme()
  const style = useAnimatedStyle(() => {
    const { from, count } = motion.value
    // A negative from means that nothing is carried. The offset then goes at once: if it glided
    // away, it would still be added to the place a row has in the new order.
    if (from < 0) return { transform: [{ translateY: 0 }], zIndex: 0, backgroundColor: 'transparent' }
    // These limits keep the carried row inside the list: row 1 of 5 can move from -44 to 132.
    const highest = -from * TAG_ROW_HEIGHT
    const lowest = (count - from - 1) * TAG_ROW_HEIGHT
    const moved = Math.min(Math.max(dragY.value + dragScroll.value, highest), lowest)
    // The raised zIndex and a background of its own let the carried row cover the rows it passes
    // over.
    if (index === from)
      return { transform: [{ translateY: moved }], zIndex: 1, backgroundColor: colors.surfaceElevated }
    // Row 1 of 5 carried 100 down lands at round(1 + 2.27) = 3, so rows 2 and 3 move up by 44
    // while 0 and 4 stay.
    const landing = tagLandingIndex(from, moved, count)
    const isPassed = from < index && index <= landing
    const isPushed = landing <= index && index < from
    const room = isPassed ? -TAG_ROW_HEIGHT : isPushed ? TAG_ROW_HEIGHT : 0
    return { transform: [{ translateY: withTiming(room, GLIDE) }], zIndex: 0, backgroundColor: 'transparent' }
  })
  return <Animated.View style={[row, style]}>{children}</Animated.View>
}

interface HandleProps {
  label: string
  hint: string
  disabled: boolean
  dragY: TagDrag['dragY']
  onStart(absoluteY: number): void
  onMove(translationY: number, absoluteY: number): void
  onEnd(success: boolean): void
  /** One place down, or up. */
  onStep(step: 1 | -1): void
}

export function TagDragHandle({ label, hint, disabled, dragY, onStart, onMove, onEnd, onStep }: HandleProps) {
  const { colors } = useTheme()
  const pan = usePanGesture({
    enabled: !disabled,
    activateAfterLongPress: HOLD_MS,
    onActivate: (event) => {
      'worklet'
      // The callbacks are ordinary functions of the React Native thread, so a worklet has to
      // schedule them instead of calling them.
      scheduleOnRN(onStart, event.absoluteY)
    },
    onUpdate: (event) => {
      'worklet'
      // Written here directly, so the row moves without waiting for the other thread.
      dragY.value = event.translationY
      scheduleOnRN(onMove, event.translationY, event.absoluteY)
    },
    // This also runs when the touch ends before the long press is complete, so onEnd can come
    // without an onStart before it.
    onFinalize: (event) => {
      'worklet'
      scheduleOnRN(onEnd, !event.canceled)
    },
  })
  return (
    <GestureDetector gesture={pan} touchAction="none">
      <View
        accessible
        accessibilityRole="adjustable"
        accessibilityLabel={label}
        accessibilityHint={hint}
        accessibilityActions={[{ name: 'increment' }, { name: 'decrement' }]}
        onAccessibilityAction={({ nativeEvent }) => {
          // The gesture's enabled flag does not cover accessibility actions, hence the check here.
          // An increment moves the tag down, to the higher index.
          if (!disabled) onStep(nativeEvent.actionName === 'increment' ? 1 : -1)
        }}
        aria-disabled={disabled}
        style={[target, disabled && mobileInteractionStyles.disabled]}
      >
        <GripVertical size={iconSize.md} strokeWidth={iconStroke.regular} color={colors.textTertiary} />
      </View>
    </GestureDetector>
  )
}

const row = {
  height: TAG_ROW_HEIGHT,
  flexDirection: 'row',
  alignItems: 'center',
  // The outer glyphs, not their targets, stand at the sheet's sides.
  marginHorizontal: (iconSize.md - TAG_ROW_HEIGHT) / 2,
} as const
const target = {
  width: TAG_ROW_HEIGHT,
  height: TAG_ROW_HEIGHT,
  alignItems: 'center',
  justifyContent: 'center',
} as const
