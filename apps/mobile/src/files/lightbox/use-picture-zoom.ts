/*
 * Turns pinches, drags and taps into one scale and offset, kept in shared values that the gesture
 * worklets write and the animated style reads. Offsets count from the middle of the page. Only the
 * change between whole and enlarged goes through React state, because it switches gestures on or
 * off: enlarged, one finger moves the picture; whole, it throws it away. When fingers lift, the
 * picture eases or glides to a place that the zoom rules allow.
 */
import { useCallback, useState } from 'react'
import {
  useExclusiveGestures,
  usePanGesture,
  usePinchGesture,
  useSimultaneousGestures,
  useTapGesture,
} from 'react-native-gesture-handler'
import { useAnimatedStyle, useSharedValue, withDecay, withTiming } from 'react-native-reanimated'
import { scheduleOnRN } from 'react-native-worklets'
import { motionDuration } from '@/theme/tokens'
import { useMotionDuration } from '@/ui/motion/motion'
import { clampZoom, doubleTapZoom, isZoomedScale, panBound, pinchScale, settledZoom } from './zoom-rules'

/**
 * In screen points, up or down. Either this distance or the speed below is enough by itself.
 */
const AWAY_DISTANCE = 110
const AWAY_SPEED = 900
/**
 * The finger must go this far up or down to start a throw. Going as far sideways first makes the
 * throw fail and leaves the finger to the pager.
 */
const DRAG_START = 14

interface PictureZoomOptions {
  page: { width: number; height: number }
  /** The picture as large as it fits. */
  displayed: { width: number; height: number }
  /** Fingers draw meanwhile. */
  isLocked: boolean
  onZoomChange: (isZoomed: boolean) => void
  onTap: () => void
  /** The picture was thrown off the screen. */
  onThrownAway: () => void
}

/** Lets fingers enlarge, move and throw away a picture. No frame of it waits for the rest of the app. */
export function usePictureZoom(options: PictureZoomOptions) {
  const { page, displayed, isLocked, onZoomChange, onTap, onThrownAway } = options
  const duration = useMotionDuration(motionDuration.base)
  // The gestures' enabled flags need a render to change, so this is state and not a shared value.
  const [isZoomed, setZoomed] = useState(false)
  const scale = useSharedValue(1)
  const x = useSharedValue(0)
  const y = useSharedValue(0)
  /** The point of the picture between the fingers, and the scale from which the gesture counts. */
  const held = useSharedValue({ x: 0, y: 0, base: 1, fingers: 0 })
  // The last middle between two fingers, kept because the picture settles around it once they are
  // gone.
  const focal = useSharedValue({ x: 0, y: 0 })
  const fingers = useSharedValue(0)

  // Sets React state, so worklets must reach it through scheduleOnRN.
  const tell = useCallback(
    (next: boolean) => {
      setZoomed(next)
      onZoomChange(next)
    },
    [onZoomChange],
  )
  const moveTo = (target: { scale: number; x: number; y: number }) => {
    'worklet'
    scale.value = withTiming(target.scale, { duration })
    x.value = withTiming(target.x, { duration })
    y.value = withTiming(target.y, { duration })
    // Judged by the target, so the gestures switch over without waiting for the animation to end.
    scheduleOnRN(tell, isZoomedScale(target.scale))
  }

  const hold = (pinched: { focalX: number; focalY: number; scale: number; numberOfPointers: number }) => {
    'worklet'
    const at = { x: pinched.focalX - page.width / 2, y: pinched.focalY - page.height / 2 }
    // With the fingers at 100, an offset of 20 and scale 2, the held point is (100 - 20) / 2 = 40.
    // At scale 3 the offset becomes 100 - 40 * 3 = -20, which keeps that point under the fingers.
    // Dividing base by the gesture's own scale lets a hold in mid-pinch go on without a jump.
    held.value = {
      x: (at.x - x.value) / scale.value,
      y: (at.y - y.value) / scale.value,
      base: scale.value / (pinched.scale || 1),
      fingers: pinched.numberOfPointers,
    }
    focal.value = at
  }

  const pinch = usePinchGesture({
    enabled: !isLocked,
    onActivate: (event) => {
      'worklet'
      hold(event)
      // Told at the start, so that paging stops before the picture has grown.
      scheduleOnRN(tell, true)
    },
    onUpdate: (event) => {
      'worklet'
      const { focalX, focalY, scale: by, numberOfPointers } = event
      // The middle between the fingers jumps when one of them leaves or comes back: the picture must not.
      if (numberOfPointers < 2) {
        // Noting the lone finger makes the count differ when the second returns, and the picture
        // is then held afresh.
        held.value = { ...held.value, fingers: numberOfPointers }
        return
      }
      if (numberOfPointers !== held.value.fingers) hold(event)
      const at = { x: focalX - page.width / 2, y: focalY - page.height / 2 }
      const next = pinchScale(held.value.base * by)
      scale.value = next
      x.value = at.x - held.value.x * next
      y.value = at.y - held.value.y * next
      focal.value = at
    },
    onDeactivate: () => {
      'worklet'
      moveTo(settledZoom({ scale: scale.value, x: x.value, y: y.value }, focal.value, page, displayed))
    },
  })
  const move = usePanGesture({
    enabled: isZoomed && !isLocked,
    averageTouches: true,
    onActivate: ({ numberOfPointers }) => {
      'worklet'
      fingers.value = numberOfPointers
    },
    onUpdate: ({ changeX, changeY, numberOfPointers }) => {
      'worklet'
      // With averaged touches, a finger that comes or goes shifts the middle, so the change in
      // that event is dropped. Moves with two fingers are left to the pinch.
      const isSame = fingers.value === numberOfPointers
      fingers.value = numberOfPointers
      if (numberOfPointers !== 1 || !isSame) return
      x.value += changeX
      y.value += changeY
    },
    onDeactivate: ({ velocityX, velocityY, numberOfPointers }) => {
      'worklet'
      if (numberOfPointers > 1 || !isZoomedScale(scale.value)) return
      const inside = clampZoom({ scale: scale.value, x: x.value, y: y.value }, page, displayed)
      const [boundX, boundY] = [
        panBound(page.width, displayed.width, scale.value),
        panBound(page.height, displayed.height, scale.value),
      ]
      // Each axis is settled by itself: inside its bounds it glides on at the finger's speed and
      // stops at the edge, outside them it eases back.
      x.value =
        inside.x === x.value
          ? withDecay({ velocity: velocityX, clamp: [-boundX, boundX] })
          : withTiming(inside.x, { duration })
      y.value =
        inside.y === y.value
          ? withDecay({ velocity: velocityY, clamp: [-boundY, boundY] })
          : withTiming(inside.y, { duration })
    },
  })
  const throwAway = usePanGesture({
    enabled: !isZoomed && !isLocked,
    maxPointers: 1,
    activeOffsetY: [-DRAG_START, DRAG_START],
    failOffsetX: [-DRAG_START, DRAG_START],
    onUpdate: ({ translationY }) => {
      'worklet'
      y.value = translationY
    },
    onDeactivate: ({ translationY, velocityY, canceled }) => {
      'worklet'
      // A slow drag of 120 points throws the picture away, as does a flick of 40 at speed 1000; 40
      // at speed 300 brings it back. A cancelled drag comes back in any case.
      const isAway = Math.abs(translationY) > AWAY_DISTANCE || Math.abs(velocityY) > AWAY_SPEED
      if (isAway && !canceled) scheduleOnRN(onThrownAway)
      else y.value = withTiming(0, { duration })
    },
  })
  const doubleTap = useTapGesture({
    enabled: !isLocked,
    numberOfTaps: 2,
    maxDelay: 250,
    onDeactivate: (event) => {
      'worklet'
      if (event.canceled) return
      const tap = { x: event.x - page.width / 2, y: event.y - page.height / 2 }
      moveTo(doubleTapZoom({ scale: scale.value, x: x.value, y: y.value }, tap, page, displayed))
    },
  })
  const tap = useTapGesture({
    enabled: !isLocked,
    onDeactivate: (event) => {
      'worklet'
      if (!event.canceled) scheduleOnRN(onTap)
    },
  })
  // Translation stands before scale, so the offsets are screen points and do not grow with the
  // zoom.
  const style = useAnimatedStyle(() => ({
    transform: [{ translateX: x.value }, { translateY: y.value }, { scale: scale.value }],
  }))
  // A single tap counts only once the double tap has failed, so it is told after a short wait.
  const gesture = useSimultaneousGestures(pinch, move, throwAway, useExclusiveGestures(doubleTap, tap))
  /** Marks are drawn on the whole picture. */
  const reset = useCallback(() => {
    scale.value = withTiming(1, { duration })
    x.value = withTiming(0, { duration })
    y.value = withTiming(0, { duration })
    tell(false)
  }, [scale, x, y, duration, tell])
  return { gesture, style, isZoomed, reset }
}
