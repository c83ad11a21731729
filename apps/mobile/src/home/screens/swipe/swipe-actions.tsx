/*
 * Draws the buttons behind a dragged row and defines the distances that go with them. SwipeActions
 * watches the drag in a worklet; when it crosses the threshold, the shared value armed runs to 1
 * or back to 0 and onArmed tells the row. Each ActionPill works out its own look from the same
 * drag and the same armed value, so the buttons follow the finger without a React render.
 */
import type { LucideIcon } from 'lucide-react-native'
import { useEffect } from 'react'
import { StyleSheet, useWindowDimensions, View } from 'react-native'
import Animated, {
  Extrapolation,
  interpolate,
  type SharedValue,
  useAnimatedReaction,
  useAnimatedStyle,
  useSharedValue,
  withTiming,
} from 'react-native-reanimated'
import { scheduleOnRN } from 'react-native-worklets'
import { iconSize, iconStroke, radius, spacing } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'

export type SwipeSide = 'leading' | 'trailing'
export interface SwipeAction {
  /**
   * Also the React key of the button, so it must differ from the others on its side.
   */
  label: string
  Icon: LucideIcon
  fill: string
  color: string
  onPress(): void
  onPressIn?(): void
  testID?: string
}

const SIZE = 56
const GAP = spacing.md
/**
 * Gap, button, gap: the room a single action takes. The first button stretches only beyond it.
 */
const STRETCH_START = 2 * GAP + SIZE
const ARMING_MS = 150
const clamp = Extrapolation.CLAMP

/** How far a row must be dragged for its first action to run by itself. */
export const fullSwipeDistance = (windowWidth: number): number => 0.55 * windowWidth
/** The room behind a row, from its edge to the last of its actions. */
export const swipeActionsWidth = (count: number): number => (count === 0 ? 0 : count * SIZE + (count + 1) * GAP)

interface AreaProps {
  side: SwipeSide
  /** From the container's edge inwards; the first one runs by itself on a long drag, where that is offered. */
  actions: readonly SwipeAction[]
  /**
   * Signed: above zero when the row moves right and uncovers leading, below zero for trailing.
   */
  translation: SharedValue<number>
  canRunAlone: boolean
  /** The drag has come far enough, or has gone back again. */
  onArmed(armed: boolean): void
}

/** The round buttons that a dragged row uncovers. They grow with the way it has come. */
export function SwipeActions({ side, actions, translation, canRunAlone, onArmed }: AreaProps) {
  const { width: windowWidth } = useWindowDimensions()
  const armed = useSharedValue(0)
  // Makes the way towards this side positive: -120 on the trailing side becomes 120.
  const sign = side === 'leading' ? 1 : -1
  // In a window 400 wide the threshold is about 220. Where nothing may run alone, it is infinite
  // and never reached.
  const threshold = canRunAlone ? fullSwipeDistance(windowWidth) : Number.POSITIVE_INFINITY
  useAnimatedReaction(
    () => translation.value * sign >= threshold,
    (isArmed, before) => {
      // Reports changes only. On the first run before is null, and a drag that is not yet armed is
      // no news.
      if (isArmed === before || (before === null && !isArmed)) return
      armed.value = withTiming(isArmed ? 1 : 0, { duration: ARMING_MS })
      // The reaction runs on the UI thread, while onArmed is an ordinary function and must be
      // called on the React Native side.
      scheduleOnRN(onArmed, isArmed)
    },
    [threshold, sign],
  )
  // Leaves no armed flag behind when the buttons go. A new onArmed would set this off too, so the
  // caller has to keep it stable.
  useEffect(() => () => onArmed(false), [onArmed])
  return (
    <>
      {actions.map((action, place) => (
        <ActionPill
          key={action.label}
          {...{ action, place, side, translation, armed, windowWidth }}
          count={actions.length}
        />
      ))}
    </>
  )
}

interface PillProps extends Pick<AreaProps, 'side' | 'translation'> {
  action: SwipeAction
  place: number
  count: number
  armed: SharedValue<number>
  windowWidth: number
}

function ActionPill({ action, place, count, side, translation, armed, windowWidth }: PillProps) {
  const { Icon, fill, color } = action
  const sign = side === 'leading' ? 1 : -1
  const area = swipeActionsWidth(count)
  const isEdge = place === 0
  const style = useAnimatedStyle(() => {
    // A drag to the other side counts as none.
    const shown = Math.max(0, translation.value * sign)
    if (isEdge) {
      // Grows with the drag beyond STRETCH_START, scaled by armed, so it begins only once the drag
      // is far enough. At most the button becomes windowWidth - 2 * GAP wide, one gap from either
      // edge.
      const stretch = armed.value * Math.min(Math.max(0, shown - STRETCH_START), windowWidth - STRETCH_START)
      return {
        width: SIZE + stretch,
        opacity: interpolate(shown, [0.08 * area, 0.45 * area], [0, 1], clamp),
        transform: [{ scale: interpolate(shown, [0.08 * area, 0.6 * area], [0.5, 1], clamp) }],
      }
    }
    // Past its full room the area no longer grows, so these buttons move on with the row: with an
    // area of 200 and a drag of 250 they shift by 50. While the first button stretches, armed
    // fades them out.
    const beyond = Math.max(0, Math.min(shown, windowWidth) - area)
    return {
      width: SIZE,
      opacity: interpolate(shown, [0.3 * area, 0.8 * area], [0, 1], clamp) * (1 - armed.value),
      transform: [{ translateX: beyond * sign }, { scale: interpolate(shown, [0.3 * area, area], [0.5, 1], clamp) }],
    }
  })
  // Counted from the edge: the first button sits one gap in, the second at 2 * GAP + SIZE.
  const at = GAP + place * (SIZE + GAP)
  return (
    <Animated.View style={[styles.slot, side === 'leading' ? { left: at } : { right: at }, style]}>
      <Touchable
        accessibilityLabel={action.label}
        onPress={action.onPress}
        onPressIn={action.onPressIn}
        testID={action.testID}
        style={[styles.pill, { backgroundColor: fill, alignItems: side === 'leading' ? 'flex-end' : 'flex-start' }]}
      >
        <View style={styles.glyph}>
          <Icon size={iconSize.swipeAction} strokeWidth={iconStroke.regular} color={color} />
        </View>
      </Touchable>
    </Animated.View>
  )
}

/**
 * The glyph keeps the width of a round button and is aligned to the pill's inner end, so in a
 * stretched pill the icon stays near the row's edge.
 */
const styles = StyleSheet.create({
  slot: { position: 'absolute', top: 0, bottom: 0, justifyContent: 'center' },
  pill: { height: SIZE, maxHeight: '92%', justifyContent: 'center', borderRadius: radius.pill },
  glyph: { width: SIZE, alignItems: 'center' },
})
