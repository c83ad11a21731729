/*
 * Follows the keyboard's frame through React Native's show and hide events and turns it into a
 * height. The frame is state and causes a render; the transition is a ref, so it can be read for
 * timing without causing one.
 */
import { useEffect, useRef, useState } from 'react'
import { Keyboard, type KeyboardEvent, type KeyboardMetrics } from 'react-native'
import { log } from '@/lib/log'

export interface KeyboardTransition {
  event: KeyboardEvent
  startedAt: number
}

/**
 * `metrics()` may return undefined, which becomes null so that comparisons know one empty value.
 */
const currentFrame = () => (Keyboard.isVisible() ? (Keyboard.metrics() ?? null) : null)

const isSameFrame = (a: KeyboardMetrics | null, b: KeyboardMetrics | null) =>
  a === b ||
  (a !== null &&
    b !== null &&
    a.screenX === b.screenX &&
    a.screenY === b.screenY &&
    a.width === b.width &&
    a.height === b.height)

/** How much of the screen the keyboard takes, and the change that brought it there. */
export function useMobileKeyboardState(enabled = true) {
  const [frame, setFrame] = useState(() => (enabled ? currentFrame() : null))
  // Mirrors the state, so that the listeners can compare with the latest frame without being
  // subscribed anew on each change.
  const known = useRef(frame)
  const transition = useRef<KeyboardTransition | null>(null)

  useEffect(() => {
    transition.current = null
    const adopt = (next: KeyboardMetrics | null) => {
      if (isSameFrame(known.current, next)) return false
      known.current = next
      setFrame(next)
      return true
    }
    // Catches a change between the first render and this effect, and clears the frame when
    // disabled.
    adopt(enabled ? currentFrame() : null)
    if (!enabled) return
    const receive = (shown: boolean) => (event: KeyboardEvent) => {
      // A repeated event with an equal frame leaves the earlier transition and its start time
      // alone.
      if (!adopt(shown ? event.endCoordinates : null)) return
      const { duration: durationMs, easing, endCoordinates } = event
      log('debug', 'keyboard', 'frame received', { shown, durationMs, easing, frame: endCoordinates })
      transition.current = { event, startedAt: Date.now() }
    }
    const subscriptions = [
      Keyboard.addListener('keyboardDidShow', receive(true)),
      Keyboard.addListener('keyboardDidHide', receive(false)),
    ]
    return () => {
      for (const subscription of subscriptions) subscription.remove()
    }
  }, [enabled])

  // Checks `enabled` too, because the old frame is still in state during the render that switches
  // it off.
  const height = enabled && frame ? Math.max(0, frame.height) : 0
  return { frame, height, visible: height > 0, transition }
}
