import { createContext, useCallback, useRef, useState } from 'react'

type NavigationStep = () => void

/** Performs a navigation step so that the screens change without an animation. */
export const TaskListTransitionContext = createContext<((step: NavigationStep) => void) | null>(null)

export interface TaskListTransition {
  instant: boolean
  run(step: NavigationStep): void
  finish(): void
}

export function useTaskListTransition(): TaskListTransition {
  const [instant, setInstant] = useState(false)
  const running = useRef(false)
  const run = useCallback((step: NavigationStep) => {
    running.current = true
    setInstant(true)
    // The screens must know that they change at once before the step happens.
    requestAnimationFrame(step)
  }, [])
  const finish = useCallback(() => {
    if (!running.current) return
    running.current = false
    setInstant(false)
  }, [])
  return { instant, run, finish }
}
