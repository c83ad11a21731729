import { useCallback, useEffect, useRef } from 'react'
import { useSteadyCallback } from '@/lib/use-steady-callback'

/** Two layers never change at once: what is chosen in a sheet is done when that has gone from the screen. */
export function useCloseFirst(visible: boolean, onClose: () => void) {
  const chosen = useRef<(() => void) | null>(null)
  useEffect(() => {
    if (visible) chosen.current = null
  }, [visible])
  const closeThen = useSteadyCallback((action: () => void) => {
    chosen.current = action
    onClose()
  })
  /** For the sheet to call once it has gone. */
  const runChosen = useCallback(() => {
    const action = chosen.current
    chosen.current = null
    action?.()
  }, [])
  return { closeThen, runChosen }
}
