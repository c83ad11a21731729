import { useEffect } from 'react'

/** What the home screen itself still reads after it appeared comes first. */
const HOME_FIRST_MS = 1_000

/** Loads the screen of a task while the home screen rests: the first task then opens without waiting for its code. */
export function useSessionScreenAhead(isHomeShown: boolean): void {
  useEffect(() => {
    // Not every browser tells when it rests.
    if (!isHomeShown || typeof requestIdleCallback === 'undefined') return
    const load = () => void import('../../../app/sessions/[sessionId]').catch(() => undefined)
    const timer = setTimeout(() => requestIdleCallback(load), HOME_FIRST_MS)
    return () => clearTimeout(timer)
  }, [isHomeShown])
}
