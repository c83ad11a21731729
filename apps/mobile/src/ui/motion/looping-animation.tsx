import { createContext, type ReactNode, useContext, useMemo } from 'react'
import { Listeners } from '@/lib/listeners'
import { useStore } from '@/lib/use-store'
import { appState } from '@/platform/device/app-state'
import { useReduceMotionEnabled } from './reduce-motion'

const AnimationVisibility = createContext(true)

/** Loops pause in a part of the screen that is mounted but not shown. Nesting can only hide. */
export function AnimationVisibilityProvider({ visible, children }: { visible?: boolean; children: ReactNode }) {
  const outer = useContext(AnimationVisibility)
  return <AnimationVisibility.Provider value={outer && visible === true}>{children}</AnimationVisibility.Provider>
}

export function useAnimationVisibility(): boolean {
  return useContext(AnimationVisibility)
}

/** For content that is drawn elsewhere in the tree: it keeps following the visibility of this place. */
export function useAnimationVisibilityBridge(node: ReactNode): ReactNode {
  const visible = useAnimationVisibility()
  return useMemo(
    () => <AnimationVisibilityProvider visible={visible}>{node}</AnimationVisibilityProvider>,
    [visible, node],
  )
}

/** One subscription to the system, held while anyone watches. */
const foreground = (() => {
  const watchers = new Listeners()
  let stop: (() => void) | null = null
  return {
    get: () => appState.get() === 'active',
    subscribe(listener: () => void) {
      if (watchers.size === 0) stop = appState.subscribe(() => watchers.emit())
      const leave = watchers.add(listener)
      return () => {
        leave()
        if (watchers.size === 0) stop?.()
      }
    },
  }
})()

/** Whether an endless animation may run now: shown, in the foreground, and motion is welcome. */
export function useLoopingAnimation(requested = true): boolean {
  const visible = useAnimationVisibility()
  const active = useStore(foreground)
  const reduceMotion = useReduceMotionEnabled()
  return requested && visible && active && reduceMotion === false
}
