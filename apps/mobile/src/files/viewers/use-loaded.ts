import { useCallback, useEffect, useState } from 'react'
import { useRetryOnceBack } from './use-retry-once-back'

export interface Loaded<Value> {
  value: Value | null
  /** Of the last try; a value from before stays. */
  error: unknown
  retry: () => void
}

/** Loads something while it is wanted. What came for an earlier wish is let go. */
export function useLoaded<Value>(
  isWanted: boolean,
  load: (signal: AbortSignal) => Promise<Value>,
  release?: (value: Value) => void,
): Loaded<Value> {
  const [state, setState] = useState<{ by: typeof load; value: Value | null; error: unknown } | null>(null)
  const [attempt, setAttempt] = useState(0)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt loads again
  useEffect(() => {
    if (!isWanted) return
    const request = new AbortController()
    let held: Value | null = null
    load(request.signal).then(
      (value) => {
        if (request.signal.aborted) return release?.(value)
        held = value
        setState({ by: load, value, error: null })
      },
      (error) => {
        if (!request.signal.aborted)
          setState((known) => ({ by: load, value: known?.by === load ? known.value : null, error }))
      },
    )
    return () => {
      request.abort()
      if (held !== null) release?.(held)
    }
  }, [isWanted, load, release, attempt])
  const current = state?.by === load ? state : null
  const error = current?.error ?? null
  const retry = useCallback(() => {
    setState(null)
    setAttempt((count) => count + 1)
  }, [])
  useRetryOnceBack(error !== null, retry)
  return { value: current?.value ?? null, error, retry }
}
