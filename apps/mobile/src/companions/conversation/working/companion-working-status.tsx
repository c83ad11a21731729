/*
 * Draws the line that says a companion is working: an optional avatar with an active ring, three
 * pulsing dots and the label. Each dot runs its own endless opacity animation, and differing start
 * delays make the pulse travel along the row. Whether they move at all is decided by the
 * looping-animation hook; otherwise they rest at a fixed opacity.
 */
import { type ReactNode, useEffect } from 'react'
import { View } from 'react-native'
import Animated, {
  cancelAnimation,
  Easing,
  useAnimatedStyle,
  useSharedValue,
  withDelay,
  withRepeat,
  withSequence,
  withTiming,
} from 'react-native-reanimated'
import { CompanionPresenceRing } from '@/chat/teammates/companion-presence-ring'
import { useTheme } from '@/theme/theme-provider'
import { radius, spacing, textStyles } from '@/theme/tokens'
import { useLoopingAnimation } from '@/ui/motion/looping-animation'
import { WorkingStatusText } from './working-status-text'

export const COMPANION_STATUS_AVATAR_SIZE = 20

/** A companion at work, in one line. */
export function CompanionWorkingStatus({ label, avatar }: { label: string | null; avatar?: ReactNode }) {
  const { colors } = useTheme()
  // Null and the empty string both hide the whole line, dots included.
  if (!label) return null
  return (
    <View
      accessibilityLiveRegion="polite"
      style={{ flexDirection: 'row', alignItems: 'center', gap: spacing.sm, minHeight: 32, paddingLeft: spacing.xs }}
      testID="companion.workingStatus"
    >
      {avatar ? (
        <View style={{ width: COMPANION_STATUS_AVATAR_SIZE, height: COMPANION_STATUS_AVATAR_SIZE }}>
          {avatar}
          <CompanionPresenceRing active width={1.5} />
        </View>
      ) : null}
      <ThinkingDots />
      <WorkingStatusText text={label} style={{ ...textStyles.footnote, color: colors.textSecondary }} />
    </View>
  )
}

/**
 * Hidden from screen readers, as the dots carry no words. The delays are 200 ms apart, so the last
 * dot runs a third of the 1200 ms cycle behind the first.
 */
export function ThinkingDots() {
  return (
    <View aria-hidden style={{ flexDirection: 'row', gap: spacing.xs - 1 }} testID="companion.thinkingDots">
      <Dot delayMs={0} />
      <Dot delayMs={200} />
      <Dot delayMs={400} />
    </View>
  )
}

const FAINTEST = 0.25
/**
 * Lies between the faintest and full opacity, so dots that stand still remain readable as dots.
 */
const RESTING = 0.6
const easing = Easing.inOut(Easing.ease)

function Dot({ delayMs }: { delayMs: number }) {
  const { colors } = useTheme()
  const mayLoop = useLoopingAnimation()
  const opacity = useSharedValue(RESTING)
  useEffect(() => {
    // When looping stops, the cleanup of the previous run has already cancelled the animation;
    // this puts the opacity back from wherever it halted.
    if (!mayLoop) {
      opacity.value = RESTING
      return
    }
    // A delayed dot waits at the same opacity to which each cycle returns, so its first rise does
    // not jump.
    opacity.value = FAINTEST
    // One cycle is 480 ms up and 720 ms down, ending where it began, which lets it repeat without
    // a seam.
    const breath = withSequence(
      withTiming(1, { duration: 480, easing }),
      withTiming(FAINTEST, { duration: 720, easing }),
    )
    // The delay stands outside the repeat and so applies once. Inside, it would add a pause to
    // each cycle and the dots would drift apart. The -1 repeats without end.
    opacity.value = withDelay(delayMs, withRepeat(breath, -1))
    // An endless repeat does not finish by itself, so it has to be cancelled on unmount and before
    // a restart.
    return () => cancelAnimation(opacity)
  }, [mayLoop, delayMs, opacity])
  const breath = useAnimatedStyle(() => ({ opacity: opacity.value }))
  return (
    <Animated.View
      style={[{ width: 4, height: 4, borderRadius: radius.pill, backgroundColor: colors.textTertiary }, breath]}
    />
  )
}
