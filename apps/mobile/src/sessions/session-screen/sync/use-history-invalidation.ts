import { useEffect, useRef } from 'react'
import { useSessionHistoryInvalidation } from '../../store/use-session-store'

/** Calls when a computer says that the phone may have missed something of the session, or that its history changed. */
export function useHistoryInvalidation(sessionId: string, onInvalidated: () => void): void {
  const invalidation = useSessionHistoryInvalidation(sessionId)
  // What was said before the screen opened is answered by opening it.
  const answered = useRef({ sessionId, invalidation })
  const latest = useRef(onInvalidated)
  latest.current = onInvalidated

  useEffect(() => {
    const isNews = answered.current.sessionId === sessionId && answered.current.invalidation !== invalidation
    answered.current = { sessionId, invalidation }
    if (isNews && invalidation) latest.current()
  }, [sessionId, invalidation])
}
