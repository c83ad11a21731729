import { useCallback, useEffect, useRef } from 'react'

/**
 * Tells work that took its time whether what it was begun for is still before the user: the component is there, and shows
 * the same `what` if that comes and goes.
 */
export function useIsShown(what: unknown = true): () => boolean {
  const shown = useRef(what)
  useEffect(() => {
    shown.current = what
    return () => {
      shown.current = null
    }
  }, [what])
  return useCallback(() => Boolean(what) && shown.current === what, [what])
}
