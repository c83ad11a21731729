/*
 * Draws a ring with a coloured quarter arc and turns it for as long as it is mounted. A shared
 * value holds the angle, and the animated style reads it without rendering the component again.
 */
import { useEffect } from 'react'
import Animated, {
  Easing,
  type SharedValue,
  useAnimatedStyle,
  useSharedValue,
  withRepeat,
  withTiming,
} from 'react-native-reanimated'
import Svg, { Circle, Path } from 'react-native-svg'
import { useTheme } from '@/theme/theme-provider'

const TURN_MS = 1000

/** The ring that turns while the app or a sign-in step gets ready. */
export function SplashSpinner({ size, opacity }: { size: number; opacity?: SharedValue<number> }) {
  const { colors } = useTheme()
  const turn = useSharedValue(0)
  useEffect(() => {
    // The count of -1 repeats without end. Each round jumps from 360 back to 0, which look the
    // same, and linear easing keeps the speed even across that seam.
    turn.value = withRepeat(withTiming(360, { duration: TURN_MS, easing: Easing.linear }), -1)
  }, [turn])
  const style = useAnimatedStyle(() => ({
    opacity: opacity?.value ?? 1,
    transform: [{ rotate: `${turn.value}deg` }],
  }))
  // A radius of 29 plus half the stroke of 6 makes 32, so the ring just fills its box of 64.
  return (
    <Animated.View style={[{ width: size, height: size }, style]}>
      <Svg width={size} height={size} viewBox="0 0 64 64">
        <Circle cx={32} cy={32} r={29} stroke={colors.login.loadingRingTrack} strokeWidth={6} fill="none" />
        <Path
          d="M61 32 A29 29 0 0 0 32 3"
          stroke={colors.login.primaryButtonBg}
          strokeWidth={6}
          strokeLinecap="round"
          fill="none"
        />
      </Svg>
    </Animated.View>
  )
}
