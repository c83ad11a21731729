import { useCallback, useEffect, useRef } from 'react'

/** A refresh that was refused must not leave its sign on the screen. */
const LONGEST_MS = 10_000

interface Pull {
  hasSeenLoading: boolean
  settle(): void
}

/** Refreshes, and completes when a read that ran meanwhile has ended. */
export function usePullUntilLoaded(loading: boolean, refresh: () => void): () => Promise<void> {
  const pull = useRef<Pull | null>(null)
  const latest = useRef({ loading, refresh })
  latest.current = { loading, refresh }
  useEffect(() => {
    if (!pull.current) return
    if (loading) pull.current.hasSeenLoading = true
    else if (pull.current.hasSeenLoading) pull.current.settle()
  }, [loading])
  useEffect(() => () => pull.current?.settle(), [])
  return useCallback(() => {
    pull.current?.settle()
    return new Promise<void>((resolve) => {
      const settle = () => {
        clearTimeout(timer)
        pull.current = null
        resolve()
      }
      const timer = setTimeout(settle, LONGEST_MS)
      pull.current = { hasSeenLoading: latest.current.loading, settle }
      latest.current.refresh()
    })
  }, [])
}
