import { useMemo } from 'react'
import { type SharedValue, useSharedValue } from 'react-native-reanimated'

/** Where the drawer is, shared with the UI thread so that it follows the finger whatever the app does meanwhile. */
export interface SessionListDrawerMotion {
  /** From 0, closed, to 1. */
  progress: SharedValue<number>
  /** How far an open drawer is dragged back; 0 or less. */
  dragX: SharedValue<number>
  /** A pull is opening it. */
  tracking: SharedValue<boolean>
  /** It goes on opening after such a pull. */
  settling: SharedValue<boolean>
}

export function useSessionListDrawerMotion(initialProgress = 0): SessionListDrawerMotion {
  const progress = useSharedValue(initialProgress)
  const dragX = useSharedValue(0)
  const tracking = useSharedValue(false)
  const settling = useSharedValue(false)
  return useMemo(() => ({ progress, dragX, tracking, settling }), [progress, dragX, tracking, settling])
}
