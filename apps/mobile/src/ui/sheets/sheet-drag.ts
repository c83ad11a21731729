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
  const sharedHeights = useSharedValue(heights)
  const observedGesture = useRef(0)
  /** Where the sheet stands as far as this side knows: on Android a shared value reads as before for a while after it was set. */
  const standing = useRef(snap)
  const givenSnap = useRef(snap)
  const owner = useRef({ onSnapChange, onDismiss })
  owner.current = { onSnapChange, onDismiss }

  const settled = useCallback((target: ContextSheetSnap | 'dismiss', gesture: number) => {
    observedGesture.current = gesture
    if (target === 'dismiss') return owner.current.onDismiss()
    standing.current = target
    owner.current.onSnapChange(target)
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
        heights: sharedHeights.value,
        startHeight: startHeight.value,
        translationY: event.translationY,
      })
    },
    onDeactivate: (event) => {
      'worklet'
      active.value = false
      const moved = !event.canceled && Math.abs(height.value - startHeight.value) >= MIN_DRAG
      const target = moved
        ? settleContextSheetDrag({ draggedHeight: height.value, heights: sharedHeights.value })
        : settledSnap.value
      if (target !== 'dismiss') {
        settledSnap.value = target
        height.value = withTiming(sharedHeights.value[target], { duration, easing: easing.move })
      }
      scheduleOnRN(settled, target, gestureId.value)
    },
  })

  const { half, full } = heights
  useEffect(() => {
    const next = { half, full }
    const isMovedSince = gestureId.value > observedGesture.current
    if (snap !== givenSnap.current && !isMovedSince) {
      standing.current = snap
      settledSnap.value = snap
    }
    givenSnap.current = snap
    sharedHeights.value = next
    const target = isMovedSince ? settledSnap.value : standing.current
    if (active.value) height.value = Math.min(height.value, full)
    else height.value = withTiming(next[target], { duration, easing: easing.move })
  }, [snap, half, full, duration, active, sharedHeights, gestureId, height, settledSnap])

  const animatedStyle = useAnimatedStyle(() => ({ height: height.value }))
  return { gesture, animatedStyle }
}
