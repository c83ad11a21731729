import { LoaderCircle } from 'lucide-react-native'
import { memo } from 'react'
import type { StyleProp, ViewStyle } from 'react-native'
import Animated from 'react-native-reanimated'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke, motionDuration } from '@/theme/tokens'
import { useLoopingAnimation } from '../motion/looping-animation'

/** One turn after the other, on the UI thread. */
export const spinning = {
  animationName: { from: { transform: [{ rotate: '0deg' }] }, to: { transform: [{ rotate: '360deg' }] } },
  animationDuration: motionDuration.spinnerCycle,
  animationIterationCount: 'infinite',
  animationTimingFunction: 'linear',
} as const

interface SpinnerProps {
  color?: string
  size?: number
  style?: StyleProp<ViewStyle>
}

/** Running work. Stands still where motion is not wanted; the words beside it say what is going on. */
export const Spinner = memo(function Spinner({ color, size = iconSize.sm, style }: SpinnerProps) {
  const { colors } = useTheme()
  const turning = useLoopingAnimation()
  return (
    <Animated.View
      aria-hidden
      pointerEvents="none"
      style={[{ width: size, height: size, flexShrink: 0 }, turning && spinning, style]}
    >
      <LoaderCircle color={color ?? colors.textSecondary} size={size} strokeWidth={iconStroke.medium} />
    </Animated.View>
  )
})
