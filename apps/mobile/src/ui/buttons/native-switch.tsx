/*
 * Draws a switch from two animated views, a track and a thumb over it, inside one Touchable. It
 * keeps no state: value sets the colours and the thumb's place, and a press hands the opposite
 * value to onValueChange. Nothing moves until the owner passes the new value back.
 */
import Animated from 'react-native-reanimated'
import { useTheme } from '@/theme/theme-provider'
import { motionDuration, radius } from '@/theme/tokens'
import { useMotionDuration } from '../motion/motion'
import { touchSlop } from './interaction-styles'
import { Touchable } from './touchable'

interface NativeSwitchProps {
  value: boolean
  /**
   * Without it onPress is undefined too, and Touchable disables the switch.
   */
  onValueChange?: (value: boolean) => void
  accessibilityLabel?: string
  disabled?: boolean
  /** The colour of the switched-on track. */
  seedColor?: string
  testID?: string
}

const TRACK = { width: 52, height: 32 }
const THUMB = 24
/**
 * The thumb's distance from the track's edge: (32 - 24) / 2 = 4. Switched on, it moves by 52 - 32
 * = 20 and so starts at 24, which leaves 52 - 24 - 24 = 4 on the other side.
 */
const EDGE = (TRACK.height - THUMB) / 2

/** On or off, as its owner says: a press only asks for the other. */
export function NativeSwitch({ value, onValueChange, disabled, seedColor, ...rest }: NativeSwitchProps) {
  const { colors } = useTheme()
  const transitionDuration = useMotionDuration(motionDuration.fast)
  const on = seedColor ?? colors.cta
  return (
    <Touchable
      {...rest}
      accessibilityRole="switch"
      accessibilityState={{ checked: value }}
      disabled={disabled}
      hitSlop={touchSlop(TRACK.height)}
      onPress={onValueChange && (() => onValueChange(!value))}
      style={{ ...TRACK, flexShrink: 0 }}
    >
      <Animated.View
        style={{
          ...TRACK,
          borderRadius: radius.pill,
          borderWidth: 2,
          borderColor: value ? on : colors.borderStrong,
          backgroundColor: value ? on : colors.surfaceElevated,
          transitionProperty: ['backgroundColor', 'borderColor'],
          transitionDuration,
        }}
      />
      <Animated.View
        style={{
          position: 'absolute',
          top: EDGE,
          left: EDGE,
          width: THUMB,
          height: THUMB,
          borderRadius: radius.pill,
          backgroundColor: value ? colors.ctaText : colors.borderStrong,
          transform: [{ translateX: value ? TRACK.width - TRACK.height : 0 }, { scale: value ? 1 : 0.67 }],
          transitionProperty: ['backgroundColor', 'transform'],
          transitionDuration,
        }}
      />
    </Touchable>
  )
}

export const usesNativeSwitch = () => true
