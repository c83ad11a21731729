/*
 * Draws a pulsing ring around a picture and fades it out before removing it. An effect drives one
 * shared opacity value from two inputs, whether the companion is active and whether looping motion
 * is allowed, while the isShown state keeps the view mounted until the fade is over.
 */
import { useEffect, useRef, useState } from 'react'
import Animated, {
  cancelAnimation,
  Easing,
  runOnJS,
  useAnimatedStyle,
  useSharedValue,
  withRepeat,
  withTiming,
} from 'react-native-reanimated'
import { useTheme } from '@/theme/theme-provider'
import { motionDuration, radius } from '@/theme/tokens'
import { useLoopingAnimation } from '@/ui/motion/looping-animation'
import { easing } from '@/ui/motion/motion'

const FAINTEST = 0.3
const STILL = 0.8
const HALF_PULSE_MS = 750

interface RingProps {
  active: boolean
  /** Between the picture and the ring. */
  gap?: number
  width?: number
}

/** Breathes around a companion's picture while that companion is at work. Stands inside the picture's box. */
export function CompanionPresenceRing({ active, gap = 2, width = 2 }: RingProps) {
  const { colors } = useTheme()
  const mayLoop = useLoopingAnimation()
  const [isShown, setShown] = useState(active)
  // Lets the effect read the newest isShown without depending on it; as a dependency, setShown
  // would run the effect again and restart the pulse.
  const shown = useRef(isShown)
  shown.current = isShown
  const opacity = useSharedValue(active ? FAINTEST : 0)
  useEffect(() => {
    // Stops the pulse or fade of the run before. A fade cut short reports isDone as false, so a
    // ring that became active again isn't taken away.
    cancelAnimation(opacity)
    if (active) {
      setShown(true)
      if (!mayLoop) {
        opacity.value = STILL
        return
      }
      // The repeat swings between this start value and 1, reversing each time without end: 0.3 to
      // 1 and back takes 1500 ms.
      opacity.value = FAINTEST
      opacity.value = withRepeat(
        withTiming(1, { duration: HALF_PULSE_MS, easing: Easing.inOut(Easing.ease) }),
        -1,
        true,
      )
      return
    }
    if (!shown.current) return
    if (!mayLoop) return setShown(false)
    // The callback runs on the UI thread, hence runOnJS to reach React state.
    opacity.value = withTiming(0, { duration: motionDuration.fast, easing: easing.in }, (isDone) => {
      if (isDone) runOnJS(setShown)(false)
    })
  }, [active, mayLoop, opacity])
  const breath = useAnimatedStyle(() => ({ opacity: opacity.value }))
  if (!isShown) return null
  // Negative insets push the ring outwards. With gap 2 and width 2 reach is -4, so a picture of 40
  // gets a ring 48 across, with 2 free between them.
  const reach = -(gap + width)
  return (
    <Animated.View
      aria-hidden
      pointerEvents="none"
      style={[
        { position: 'absolute', top: reach, left: reach, right: reach, bottom: reach },
        { borderWidth: width, borderColor: colors.statusAccent, borderRadius: radius.pill },
        breath,
      ]}
    />
  )
}
