import { useEffect } from 'react'
import { AccessibilityInfo } from 'react-native'
import { createStore } from '@/lib/store'
import { useStore } from '@/lib/use-store'

const reduceMotion = createStore<boolean | null>(null)

function ask(): void {
  AccessibilityInfo.isReduceMotionEnabled().then(
    (enabled) => reduceMotion.set(enabled),
    () => reduceMotion.set(false),
  )
}
ask()
AccessibilityInfo.addEventListener('reduceMotionChanged', (enabled) => reduceMotion.set(enabled))

/** The last known answer; null until the system has given one. */
export function getCachedReduceMotionEnabled(): boolean | null {
  return reduceMotion.get()
}

/** Whether the user asked for less motion. Animate only when this is exactly false: null means not known yet. */
export function useReduceMotionEnabled(): boolean | null {
  useEffect(ask, [])
  return useStore(reduceMotion)
}
