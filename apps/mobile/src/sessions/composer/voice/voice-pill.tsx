import { memo, type ReactNode, useEffect } from 'react'
import { type Insets, View } from 'react-native'
import Animated, { useAnimatedStyle, useSharedValue, withTiming } from 'react-native-reanimated'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { motionDuration, radius, textStyles } from '@/theme/tokens'
import { MOBILE_COMPOSER_CONTROL_SIZE } from '@/ui/keyboard/composer-metrics'
import { useLoopingAnimation } from '@/ui/motion/looping-animation'
import { easing, useMotionDuration } from '@/ui/motion/motion'
import { Text } from '@/ui/text/text'

/** The phone has better things to do while it listens than to draw each step of this. */
const beating = {
  animationName: { from: { opacity: 1 }, to: { opacity: 0.5 } },
  animationDuration: 1_000,
  animationDirection: 'alternate',
  animationIterationCount: 'infinite',
  animationTimingFunction: 'ease-in-out',
} as const

/** Apart from the time beside it: an animation that is drawn again begins again. */
const RecordingDot = memo(function RecordingDot() {
  const styles = useThemedStyles(createStyles)
  const isBeating = useLoopingAnimation()
  return <Animated.View style={[styles.dot, isBeating && beating]} />
})

/** What the voice button shows while it listens. */
export function VoiceRecordingPillContent({ label, testID }: { label: string; testID?: string }) {
  const styles = useThemedStyles(createStyles)
  return (
    <View pointerEvents="none" style={styles.content} testID={testID}>
      <RecordingDot />
      <Text style={styles.time}>{label}</Text>
    </View>
  )
}

/** Moves to a new width; where motion is not welcome it is there at once. */
export function useVoicePillWidthStyle(width: number) {
  const duration = useMotionDuration(motionDuration.base)
  const shown = useSharedValue(width)
  useEffect(() => {
    shown.set(withTiming(width, { duration, easing: easing.move }))
  }, [width, duration, shown])
  return useAnimatedStyle(() => ({ width: shown.get() }))
}

interface VoicePillWidthFrameProps {
  width: number
  /** Lets the button in it be touched beyond the frame. */
  hitSlop?: number | Insets
  children: ReactNode
}

export function VoicePillWidthFrame({ width, hitSlop, children }: VoicePillWidthFrameProps) {
  return (
    <Animated.View hitSlop={hitSlop} style={useVoicePillWidthStyle(width)}>
      {children}
    </Animated.View>
  )
}

/** Keeps the other tools clear of a voice button that floats above them. */
export function ComposerToolbarVoiceSlot({ width = MOBILE_COMPOSER_CONTROL_SIZE }: { width?: number }) {
  return <Animated.View pointerEvents="none" style={useVoicePillWidthStyle(width)} />
}

const createStyles = (colors: Palette) =>
  ({
    content: { flexDirection: 'row', alignItems: 'center', justifyContent: 'center', gap: 6 },
    dot: { width: 8, height: 8, borderRadius: radius.pill, backgroundColor: colors.statusRecording },
    time: {
      fontSize: textStyles.footnote.fontSize,
      lineHeight: textStyles.caption.lineHeight,
      color: colors.textPrimary,
      fontVariant: ['tabular-nums'],
    },
  }) as const
