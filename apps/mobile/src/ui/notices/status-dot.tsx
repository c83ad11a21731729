/*
 * Draws a small dot whose colour follows its tone and which can beat. One shared value between
 * FAINTEST and 1 drives both opacity and scale, so a beat needs no new render; an effect starts it
 * and sets it back to 1 when the beat ends.
 */
import { useEffect } from 'react'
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
import { useLoopingAnimation } from '../motion/looping-animation'

const FAINTEST = 0.42
const HALF_PULSE_MS = 800

export type StatusDotTone = 'ready' | 'busy' | 'attention' | 'muted' | 'off'

export function StatusDot({ tone, pulsing = false }: { tone?: StatusDotTone; pulsing?: boolean }) {
  const { colors } = useTheme()
  const running = useLoopingAnimation(pulsing)
  const pulse = useSharedValue(1)
  useEffect(() => {
    if (!running) return
    pulse.value = withRepeat(
      withTiming(FAINTEST, { duration: HALF_PULSE_MS, easing: Easing.inOut(Easing.ease) }),
      -1,
      true,
    )
    // Cancelling alone would leave the dot as faint as the beat had just made it.
    return () => {
      cancelAnimation(pulse)
      pulse.value = 1
    }
  }, [running, pulse])
  // Halfway, at 0.71, the scale is 0.89: both ranges end at 1, the state of rest.
  const beat = useAnimatedStyle(() => ({
    opacity: pulse.value,
    transform: [{ scale: interpolate(pulse.value, [FAINTEST, 1], [0.78, 1]) }],
  }))
  const color = {
    ready: colors.statusReady,
    busy: colors.statusAccent,
    attention: colors.statusAwaiting,
    muted: colors.textTertiary,
    off: colors.textTertiary,
  }[tone ?? 'muted']
  return (
    <Animated.View
      aria-hidden
      style={[{ width: 8, height: 8, flexShrink: 0, borderRadius: radius.pill, backgroundColor: color }, beat]}
    />
  )
}
