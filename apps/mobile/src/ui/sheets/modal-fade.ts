import { useCallback, useEffect, useRef, useState } from 'react'
import { type SharedValue, useSharedValue, withTiming } from 'react-native-reanimated'
import { scheduleOnRN } from 'react-native-worklets'
import { easing } from '../motion/motion'

interface ModalFade {
  /** The modal window exists. */
  mounted: boolean
  /** 0 hidden to 1 shown, moved on the UI thread. */
  progress: SharedValue<number>
  /** To be called when the modal window is on screen. */
  onShowStartIn(): void
}

/** Brings a modal in and out. `onClosed` comes once per close, after the window has gone. */
export function useModalFadeLifecycle(
  visible: boolean,
  { inMs, outMs, onClosed }: { inMs: number; outMs: number; onClosed?: () => void },
): ModalFade {
  const [mounted, setMounted] = useState(visible)
  const progress = useSharedValue(visible ? 1 : 0)
  const shown = useRef(false)
  const wasMounted = useRef(visible)
  const latest = useRef({ visible, inMs, outMs, onClosed })
  latest.current = { visible, inMs, outMs, onClosed }

  const startIn = useCallback(() => {
    progress.value = withTiming(1, { duration: latest.current.inMs, easing: easing.out })
  }, [progress])

  const leave = useCallback(() => {
    // Opened again while it faded: the window stays.
    if (!latest.current.visible) setMounted(false)
  }, [])

  // biome-ignore lint/correctness/useExhaustiveDependencies: only a change of `visible` opens or closes
  useEffect(() => {
    if (visible) {
      setMounted(true)
      if (shown.current) startIn()
    } else if (mounted) {
      progress.value = withTiming(0, { duration: latest.current.outMs, easing: easing.in }, (finished) => {
        'worklet'
        if (finished) scheduleOnRN(leave)
      })
    }
  }, [visible])

  useEffect(() => {
    if (wasMounted.current && !mounted) {
      shown.current = false
      latest.current.onClosed?.()
    }
    wasMounted.current = mounted
  }, [mounted])

  const onShowStartIn = useCallback(() => {
    shown.current = true
    if (latest.current.visible) startIn()
  }, [startIn])

  return { mounted: mounted || visible, progress, onShowStartIn }
}
