import { useEffect, useMemo, useRef } from 'react'
import type { GestureResponderEvent } from 'react-native'
import { type Clock, systemClock, type Timer } from '@/lib/clock'

const DELAY_MS = 300
const MAX_DRIFT = 12

/** Acts once for each touch: after a moment of holding still, or with the release when that comes first. */
export function createPressFallback(act: () => void, clock: Clock = systemClock) {
  let timer: Timer | null = null
  let hasFired = false
  let origin = { x: 0, y: 0 }
  const cancel = () => {
    clock.clearTimeout(timer)
    timer = null
  }
  return {
    begin(x: number, y: number): void {
      cancel()
      hasFired = false
      origin = { x, y }
      timer = clock.setTimeout(() => {
        hasFired = true
        act()
      }, DELAY_MS)
    },
    move(x: number, y: number): void {
      if (Math.hypot(x - origin.x, y - origin.y) > MAX_DRIFT) cancel()
    },
    cancel,
    /** The finger has left the button where it came down. */
    release(): void {
      cancel()
      if (!hasFired) act()
      hasFired = false
    },
  }
}

/** For a button that has to answer although something else may take the release, as a list that scrolls under it. */
export function useComposerPressFallback(onPress: () => void) {
  const latest = useRef(onPress)
  latest.current = onPress
  const press = useMemo(() => createPressFallback(() => latest.current()), [])
  useEffect(() => press.cancel, [press])
  return useMemo(
    () => ({
      onPressIn: ({ nativeEvent }: GestureResponderEvent) => press.begin(nativeEvent.pageX, nativeEvent.pageY),
      onPressMove: ({ nativeEvent }: GestureResponderEvent) => press.move(nativeEvent.pageX, nativeEvent.pageY),
      onPressOut: press.cancel,
      onPress: press.release,
    }),
    [press],
  )
}
