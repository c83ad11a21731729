import { useCallback, useEffect, useRef } from 'react'

/**
 * Tells work that took its time whether what began it is still before the user: the component is there, and `visible` if
 * it comes and goes. Always the same function.
 */
export function useIsShown(visible = true): () => boolean {
  const isShown = useRef(visible)
  useEffect(() => {
    isShown.current = visible
    return () => {
      isShown.current = false
    }
  }, [visible])
  return useCallback(() => isShown.current, [])
}
