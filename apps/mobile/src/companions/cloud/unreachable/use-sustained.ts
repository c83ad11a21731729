import { useEffect, useState } from 'react'

/** So long a home may be silent before that is news. */
export const CLOUD_HOME_UNREACHABLE_AFTER_MS = 15_000

/** True once the condition has held without a break for so long. */
export function useSustained(condition: boolean, delayMs = CLOUD_HOME_UNREACHABLE_AFTER_MS): boolean {
  const [isHeld, setHeld] = useState(false)
  useEffect(() => {
    if (!condition) {
      setHeld(false)
      return
    }
    const timer = setTimeout(() => setHeld(true), delayMs)
    return () => clearTimeout(timer)
  }, [condition, delayMs])
  return condition && isHeld
}
