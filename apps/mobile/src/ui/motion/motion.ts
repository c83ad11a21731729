import { Easing } from 'react-native-reanimated'
import { motionEasing } from '@/theme/tokens'
import { useReduceMotionEnabled } from './reduce-motion'

export const easing = {
  in: Easing.bezier(...motionEasing.in),
  out: Easing.bezier(...motionEasing.out),
  move: Easing.bezier(...motionEasing.move),
}

/** The duration where motion is welcome, else 0: movements become changes. */
export function useMotionDuration(duration: number): number {
  return useReduceMotionEnabled() === false ? duration : 0
}
