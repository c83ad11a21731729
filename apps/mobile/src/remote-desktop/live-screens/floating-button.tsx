/*
 * A round button that can be dragged over a picture and slides to the nearer side edge after a
 * while. Its resting place is kept as a side and a share of the height, and turned into
 * coordinates whenever the area changes or a drag ends. A touch runs through begin, move and end,
 * where the distance covered decides between a tap and a drag. The shared values x and y hold the
 * position on screen, and one timer sends the button to the edge.
 */
import { type ReactNode, useEffect, useRef, useState } from 'react'
import { type GestureResponderEvent, StyleSheet, View } from 'react-native'
import Animated, { useAnimatedStyle, useSharedValue, withTiming } from 'react-native-reanimated'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { motionDuration, radius, spacing } from '@/theme/tokens'
import { useMotionDuration } from '@/ui/motion/motion'
import { dockingPoint, FLOATING_SIZE } from './live-screen-buttons'

const DOCK_MS = 2_500
/**
 * A finger that strays up to this distance still taps: 3 across and 4 down is 5, while 5 and 4 is
 * about 6.4 and starts a drag.
 */
const SLACK = 6

interface FloatingButtonProps {
  label: string
  onPress: () => void
  children: ReactNode
  testID: string
}

/** Lies over a picture where the user has put it, and withdraws to the edge when it is not needed. */
export function FloatingButton({ label, onPress, children, testID }: FloatingButtonProps) {
  const styles = useThemedStyles(createStyles)
  const duration = useMotionDuration(motionDuration.base)
  const [area, setArea] = useState({ width: 0, height: 0 })
  // A share instead of pixels, so the button keeps its relative height when the area changes size.
  // It starts on the right, three quarters down.
  const place = useRef({ side: 'right' as 'left' | 'right', y: 0.75 })
  const drag = useRef<{ x: number; y: number; left: number; top: number; hasMoved: boolean } | null>(null)
  const x = useSharedValue(0)
  const y = useSharedValue(0)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  // Limits for the button's top left corner, hence the button's own size is taken off on the right
  // and at the bottom.
  const bounds = {
    ...{ left: spacing.sm, top: spacing.sm },
    ...{ right: area.width - FLOATING_SIZE - spacing.sm, bottom: area.height - FLOATING_SIZE - spacing.sm },
  }
  // The place in full view, at the height where the button will dock, so that docking moves it
  // sideways only. In an area too narrow for it the left limit wins.
  const inside = () => {
    const docked = dockingPoint(bounds, place.current.side, place.current.y)
    return { x: place.current.side === 'left' ? bounds.left : Math.max(bounds.left, bounds.right), y: docked.y }
  }
  const goTo = (at: { x: number; y: number }) => {
    x.value = withTiming(at.x, { duration })
    y.value = withTiming(at.y, { duration })
  }
  /** In reach again, for a while. */
  const wake = () => {
    // One timer at a time, or an earlier one could dock the button too soon.
    clearTimeout(timer.current)
    timer.current = setTimeout(() => goTo(dockingPoint(bounds, place.current.side, place.current.y)), DOCK_MS)
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: its place depends on the room alone
  useEffect(() => {
    // Before the first layout there is no room to place it in. Afterwards it is put in place
    // without animation, and the cleanup stops a timer that still holds the old bounds.
    if (area.width === 0) return
    const at = inside()
    x.value = at.x
    y.value = at.y
    wake()
    return () => clearTimeout(timer.current)
  }, [area])

  const begin = ({ nativeEvent: { pageX, pageY } }: GestureResponderEvent) => {
    // The button must not slide away under the finger.
    clearTimeout(timer.current)
    drag.current = { x: pageX, y: pageY, left: x.value, top: y.value, hasMoved: false }
  }
  const move = ({ nativeEvent: { pageX, pageY } }: GestureResponderEvent) => {
    const from = drag.current
    if (!from) return
    // Once the finger has gone far enough it stays a drag, even if it returns to where it began.
    from.hasMoved ||= Math.hypot(pageX - from.x, pageY - from.y) > SLACK
    if (!from.hasMoved) return
    x.value = from.left + pageX - from.x
    y.value = from.top + pageY - from.y
  }
  const end = () => {
    const hasMoved = drag.current?.hasMoved
    drag.current = null
    if (!hasMoved) {
      onPress()
      return
    }
    // With limits from 8 to 408, a top of 308 gives 0.75. The 1 avoids a division by zero, and a
    // share outside 0 to 1 is clamped in dockingPoint.
    const part = (y.value - bounds.top) / Math.max(1, bounds.bottom - bounds.top)
    // The button's centre decides the side: in a width of 400, a left edge of 170 puts the centre
    // at 194, so it goes left.
    place.current = { side: x.value + FLOATING_SIZE / 2 < area.width / 2 ? 'left' : 'right', y: part }
    goTo(inside())
    wake()
  }
  const moved = useAnimatedStyle(() => ({ transform: [{ translateX: x.value }, { translateY: y.value }] }))
  // The wrapper covers the picture but lets touches through to it, and cuts off what the docked
  // button pushes past the edge.
  return (
    <View
      pointerEvents="box-none"
      onLayout={({ nativeEvent: { layout } }) => setArea({ width: layout.width, height: layout.height })}
      style={[StyleSheet.absoluteFill, { overflow: 'hidden' }]}
    >
      <Animated.View style={[styles.place, moved]}>
        <View
          accessible
          accessibilityRole="button"
          accessibilityLabel={label}
          accessibilityActions={[{ name: 'activate' }]}
          onAccessibilityAction={onPress}
          onStartShouldSetResponder={() => true}
          onResponderTerminationRequest={() => false}
          onResponderGrant={begin}
          onResponderMove={move}
          onResponderRelease={end}
          style={styles.face}
          testID={testID}
        >
          {children}
        </View>
      </Animated.View>
    </View>
  )
}

const createStyles = (colors: Palette) =>
  ({
    place: { position: 'absolute', left: 0, top: 0, width: FLOATING_SIZE, height: FLOATING_SIZE },
    face: {
      flex: 1,
      alignItems: 'center',
      justifyContent: 'center',
      borderRadius: radius.pill,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      backgroundColor: colors.sheetSurface,
    },
  }) as const
