import { type ReactNode, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { View } from 'react-native'
import Animated, { useAnimatedStyle, useSharedValue, withTiming } from 'react-native-reanimated'
import { keepsLastFrame } from '@/platform/views/last-frame'
import { listDisclosureMotion } from '@/theme/tokens'
import { easing, useMotionDuration } from './motion'

interface UnfoldingProps {
  open: boolean
  children: ReactNode
  onHeight?: (height: number) => void
}

/** Content that makes room for itself and gives it back. Mounted only while any of it can be seen. */
export function Unfolding({ open, children, onHeight }: UnfoldingProps) {
  const duration = useMotionDuration(listDisclosureMotion.duration)
  const [mounted, setMounted] = useState(open)
  const [moving, setMoving] = useState(false)
  const [natural, setNatural] = useState(0)
  const height = useSharedValue(0)
  const wasOpen = useRef(open)
  useLayoutEffect(() => {
    if (wasOpen.current === open) return
    wasOpen.current = open
    if (open) setMounted(true)
    setMoving(duration > 0)
    if (duration === 0 && !open) setMounted(false)
  }, [open, duration])
  useEffect(() => {
    if (!moving || (open && natural === 0)) return
    height.value = withTiming(open ? natural : 0, { duration, easing: easing.move })
    // The end is told by a timer: an animation that another one replaced never ends.
    const end = setTimeout(() => {
      // On a busy phone the animation is late, and its next frame would come after the last.
      height.value = open ? natural : 0
      setMoving(false)
      if (!open) setMounted(false)
    }, duration)
    return () => clearTimeout(end)
  }, [moving, open, natural, duration, height])
  const clip = useAnimatedStyle(
    () => ({ height: moving || !keepsLastFrame ? height.value : ('auto' as const) }),
    [moving, height],
  )
  if (!mounted) return null
  const content = (
    <View
      aria-hidden={!open}
      onLayout={({ nativeEvent }) => {
        setNatural(nativeEvent.layout.height)
        onHeight?.(nativeEvent.layout.height)
        if (!moving) height.value = nativeEvent.layout.height
      }}
      // Takes no room before its first frame, and keeps it until the last.
      style={moving && (open || !keepsLastFrame) ? { position: 'absolute', top: 0, left: 0, right: 0 } : null}
    >
      {children}
    </View>
  )
  return (
    <Animated.View style={moving ? [{ overflow: 'hidden' }, clip] : keepsLastFrame ? clip : null}>
      {content}
    </Animated.View>
  )
}
