import { createContext, type ReactNode, useContext } from 'react'
import { StyleSheet, View } from 'react-native'
import { GestureDetector, usePanGesture } from 'react-native-gesture-handler'
import { cancelAnimation, withTiming } from 'react-native-reanimated'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { scheduleOnRN } from 'react-native-worklets'
import { motionDuration } from '@/theme/tokens'
import { easing } from '../../motion/motion'
import { useReduceMotionEnabled } from '../../motion/reduce-motion'
import { pulledProgress, pullOpens } from './drawer-drags'
import type { SessionListDrawerMotion } from './drawer-motion'

const SLOP = 16

export interface DrawerPull {
  motion: SessionListDrawerMotion
  enabled: boolean
  width: number
  /** The drawer lies over the conversation. */
  covered: boolean
  /** The pull has begun. */
  onOpen(): void
  /** It ended without opening the drawer. */
  onCancel(): void
  /** The end of every pull that began. */
  onSettle(opened: boolean): void
}

/** Opens the drawer with the finger: a pull to the right anywhere on the conversation. */
export function useSessionListDrawerOpenGesture({ motion, enabled, width, onOpen, onCancel, onSettle }: DrawerPull) {
  const { left } = useSafeAreaInsets()
  const reduceMotion = useReduceMotionEnabled()
  const span = Math.max(1, width + left)
  const { progress, dragX, tracking, settling } = motion
  return usePanGesture({
    enabled,
    activeOffsetX: SLOP,
    failOffsetX: -SLOP,
    failOffsetY: [-SLOP, SLOP],
    onActivate: (event) => {
      'worklet'
      cancelAnimation(progress)
      settling.value = false
      dragX.value = 0
      progress.value = pulledProgress(event.translationX, span)
      tracking.value = true
      scheduleOnRN(onOpen)
    },
    onUpdate: (event) => {
      'worklet'
      if (tracking.value) progress.value = pulledProgress(event.translationX, span)
    },
    onDeactivate: (event) => {
      'worklet'
      if (!tracking.value || event.canceled) return
      tracking.value = false
      const reached = pulledProgress(event.translationX, span)
      const opened = pullOpens(event.translationX, event.velocityX, span)
      progress.value = reached
      if (!opened) scheduleOnRN(onCancel)
      else if (reduceMotion === false && reached < 1) {
        settling.value = true
        const duration = motionDuration.enter * (1 - reached)
        progress.value = withTiming(1, { duration, easing: easing.out }, (finished) => {
          'worklet'
          if (finished) settling.value = false
        })
      } else progress.value = 1
      scheduleOnRN(onSettle, opened)
    },
    onFinalize: () => {
      'worklet'
      // Still tracking: something took the touch away before the pull could end.
      if (!tracking.value) return
      tracking.value = false
      scheduleOnRN(onCancel)
      scheduleOnRN(onSettle, false)
    },
  })
}

/** The pull of the conversation around. Its messages are drawn outside its view, and must answer to the same pull. */
export const DrawerPullContext = createContext<DrawerPull | null>(null)
export const useDrawerPull = (): DrawerPull | null => useContext(DrawerPullContext)

export function DrawerPullArea({ pull, children }: { pull: DrawerPull; children: ReactNode }) {
  const gesture = useSessionListDrawerOpenGesture(pull)
  return (
    <GestureDetector gesture={gesture} touchAction="pan-y" userSelect="auto" enableContextMenu>
      <View aria-hidden={pull.covered || undefined} style={styles.fill}>
        {children}
      </View>
    </GestureDetector>
  )
}

const styles = StyleSheet.create({ fill: { flex: 1 } })
