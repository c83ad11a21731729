import { createContext, useContext, useEffect, useRef } from 'react'

/** How often the computer that holds the files has come back; stays 0 where nobody counts. */
export const ComputerReturns = createContext(0)

/** What failed because the computer was away is tried again by itself once it is back. */
export function useRetryOnceBack(hasFailed: boolean, retry: () => void): void {
  const returns = useContext(ComputerReturns)
  const latest = useRef(returns)
  latest.current = returns
  const triedAt = useRef(returns)
  useEffect(() => {
    if (!hasFailed) triedAt.current = latest.current
  }, [hasFailed])
  useEffect(() => {
    if (hasFailed && returns > triedAt.current) retry()
  }, [hasFailed, returns, retry])
}
