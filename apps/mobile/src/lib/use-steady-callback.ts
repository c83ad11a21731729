import { useCallback, useRef } from 'react'

/** Always the same function, doing what the newest drawing wants: long lists are not drawn again for a new handler. */
export function useSteadyCallback<Args extends unknown[], Result>(
  work: (...args: Args) => Result,
): (...args: Args) => Result {
  const newest = useRef(work)
  newest.current = work
  return useCallback((...args: Args) => newest.current(...args), [])
}
