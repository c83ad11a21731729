import { useCallback, useEffect, useRef } from 'react'
import { usePanGesture } from 'react-native-gesture-handler'
import { cancelAnimation, useAnimatedStyle, useSharedValue, withTiming } from 'react-native-reanimated'
import { scheduleOnRN } from 'react-native-worklets'
import { motionDuration } from '@/theme/tokens'
import { easing, useMotionDuration } from '../motion/motion'
import {
  applyContextSheetDrag,
  type ContextSheetHeights,
  type ContextSheetSnap,
  settleContextSheetDrag,
} from './snap-heights'

/** Less than this was a finger resting on the handle. */
const MIN_DRAG = 3

interface SheetDragOptions {
  heights: ContextSheetHeights
  snap: ContextSheetSnap
  onSnapChange(snap: ContextSheetSnap): void
  onDismiss(): void
  enabled?: boolean
}

/**
 * Moves a sheet with the finger, on the UI thread. Only where it settled comes back, with the number of its drag, so
 * that a snap which arrives late cannot undo a newer drag.
 */
export function useContextSheetDrag({ heights, snap, onSnapChange, onDismiss, enabled = true }: SheetDragOptions) {
  const duration = useMotionDuration(motionDuration.fast)
  const height = useSharedValue(heights[snap])
  const startHeight = useSharedValue(heights[snap])
  const active = useSharedValue(false)
  const gestureId = useSharedValue(0)
  const settledSnap = useSharedValue<ContextSheetSnap>(snap)
  const geometry = useSharedValue({ snap, heights })
  const observedGesture = useRef(0)
  const owner = useRef({ onSnapChange, onDismiss })
  owner.current = { onSnapChange, onDismiss }

  const settled = useCallback((target: ContextSheetSnap | 'dismiss', gesture: number) => {
    observedGesture.current = gesture
    if (target === 'dismiss') owner.current.onDismiss()
    else owner.current.onSnapChange(target)
  }, [])

  const gesture = usePanGesture({
    enabled,
    onActivate: () => {
      'worklet'
      cancelAnimation(height)
      gestureId.value += 1
      active.value = true
      startHeight.value = height.value
    },
    onUpdate: (event) => {
      'worklet'
      height.value = applyContextSheetDrag({
        heights: geometry.value.heights,
        startHeight: startHeight.value,
        translationY: event.translationY,
      })
    },
    onDeactivate: (event) => {
      'worklet'
      active.value = false
      const moved = !event.canceled && Math.abs(height.value - startHeight.value) >= MIN_DRAG
      const target = moved
        ? settleContextSheetDrag({ draggedHeight: height.value, heights: geometry.value.heights })
        : settledSnap.value
      if (target !== 'dismiss') {
        settledSnap.value = target
        height.value = withTiming(geometry.value.heights[target], { duration, easing: easing.move })
      }
      scheduleOnRN(settled, target, gestureId.value)
    },
  })

  const { half, full } = heights
  useEffect(() => {
    const next = { snap, heights: { half, full } }
    if (snap !== geometry.value.snap && gestureId.value <= observedGesture.current) settledSnap.value = snap
    geometry.value = next
    if (active.value) height.value = Math.min(height.value, full)
    else height.value = withTiming(next.heights[settledSnap.value], { duration, easing: easing.move })
  }, [snap, half, full, duration, active, geometry, gestureId, height, settledSnap])

  const animatedStyle = useAnimatedStyle(() => ({ height: height.value }))
  return { gesture, animatedStyle }
}
