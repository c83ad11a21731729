/*
 * Spreads the opening of the closed composer over two timers: a press sets `opening`, the latest
 * onOpen runs after 320 ms, and `opening` clears 400 ms later, 720 ms after the press.
 */
import { useCallback, useEffect, useRef, useState } from 'react'
import { useReduceMotionEnabled } from '@/ui/motion/reduce-motion'

const OPEN_AFTER_MS = 320
const OPENED_AFTER_MS = 400

/** Lets the closed composer grow before it takes the keyboard. Without motion it has no part: a press opens at once. */
export function useComposerPillOpen(enabled: boolean, onOpen: () => void) {
  const canAnimate = useReduceMotionEnabled() === false && enabled
  const [opening, setOpening] = useState(false)
  const [presses, setPresses] = useState(0)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const latest = useRef(onOpen)
  latest.current = onOpen
  useEffect(
    () => () => {
      clearTimeout(timer.current)
      // The ref can outlive this cleanup; an id left in it would block every later press.
      timer.current = undefined
      setOpening(false)
    },
    [],
  )
  const onCollapsedPress = useCallback(() => {
    // Set through both waits, so further presses are ignored until `opening` has cleared.
    if (timer.current !== undefined) return
    setOpening(true)
    setPresses((count) => count + 1)
    timer.current = setTimeout(() => {
      latest.current()
      timer.current = setTimeout(() => {
        timer.current = undefined
        setOpening(false)
      }, OPENED_AFTER_MS)
    }, OPEN_AFTER_MS)
  }, [])
  return canAnimate ? { opening, onCollapsedPress, expandToken: String(presses) } : { opening }
}
