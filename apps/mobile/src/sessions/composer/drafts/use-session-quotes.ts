import { useMemo } from 'react'
import { useStore } from '@/lib/use-store'
import { getQuotes, subscribeQuotes } from './mobile-composer-drafts'

/** What is quoted in a task's composer; nothing without a task. */
export function useSessionQuotes(sessionId: string | null | undefined) {
  const quotes = useMemo(() => {
    const id = sessionId ?? ''
    return { get: () => getQuotes(id), subscribe: (listener: () => void) => subscribeQuotes(id, listener) }
  }, [sessionId])
  return useStore(quotes)
}
