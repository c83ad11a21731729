/*
 * Draws a thin bar filled to a share, or a segment that sweeps across while the share is unknown.
 * The sweep is measured in pixels, so it waits until layout has reported the track's width. A
 * shared value running from 0 to 1 then drives the movement without rendering again for each
 * frame.
 */
import { useEffect, useState } from 'react'
import { View } from 'react-native'
import Animated, {
  cancelAnimation,
  Easing,
  interpolate,
  useAnimatedStyle,
  useSharedValue,
  withRepeat,
  withTiming,
} from 'react-native-reanimated'
import { useTheme } from '@/theme/theme-provider'
import { radius } from '@/theme/tokens'
import { useLoopingAnimation } from '@/ui/motion/looping-animation'

const SEGMENT = 0.36
const SWEEP_MS = 1_200

/** From beyond the left edge to past the right one. */
export const indeterminateSweepRange = (
  sweeping: boolean,
  segmentWidth: number,
  trackWidth: number,
): [number, number] => (sweeping ? [-segmentWidth, trackWidth] : [0, 0])

/** How much has come; a moving piece while nobody knows. */
export function ProgressTrack({ value }: { value: number | null }) {
  const { colors } = useTheme()
  const [width, setWidth] = useState(0)
  const isSweeping = useLoopingAnimation(value === null && width > 0)
  const sweep = useSharedValue(0)
  useEffect(() => {
    if (!isSweeping) return
    // Cancelling leaves the value where it stopped, so a new sweep has to be set back to the left
    // edge first. The count of -1 repeats it without end.
    sweep.value = 0
    sweep.value = withRepeat(withTiming(1, { duration: SWEEP_MS, easing: Easing.bezier(0.4, 0, 0.2, 1) }), -1)
    return () => cancelAnimation(sweep)
  }, [isSweeping, sweep])
  // On a track of 300 the segment is 108 wide and travels from -108 to 300, so it enters and
  // leaves out of sight.
  const range = indeterminateSweepRange(isSweeping, width * SEGMENT, width)
  const moving = useAnimatedStyle(() => ({
    transform: [{ translateX: interpolate(sweep.value, [0, 1], range) }],
  }))
  // Holds stray values within the track: 1.2 fills it and -0.1 leaves it empty.
  const share = value === null ? SEGMENT : Math.min(1, Math.max(0, value))
  const face = { height: 4, borderRadius: radius.pill }
  return (
    <View
      accessibilityRole="progressbar"
      accessibilityValue={value === null ? undefined : { min: 0, max: 100, now: Math.floor(share * 100) }}
      onLayout={({ nativeEvent }) => setWidth(nativeEvent.layout.width)}
      style={{ ...face, overflow: 'hidden', backgroundColor: colors.surfaceChip }}
    >
      <Animated.View
        style={[{ ...face, width: `${share * 100}%`, backgroundColor: colors.cta }, value === null && moving]}
      />
    </View>
  )
}
