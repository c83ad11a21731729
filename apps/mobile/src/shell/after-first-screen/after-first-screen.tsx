import { lazy, Suspense, useEffect, useState } from 'react'
import { retry } from '@/lib/retry'
import { useStore } from '@/lib/use-store'
import { firstScreenShown } from '@/ui/navigation/first-screen'

const NEXT_TRY_MS = 3_000
const LATEST_MS = 2_000

/** Where the network fails in the middle of a start, the app goes on without them, but not for good. */
const readBridges = () =>
  retry(() => import('./later-bridges'), { attempts: Number.POSITIVE_INFINITY, delayMs: () => NEXT_TRY_MS })
const Bridges = lazy(readBridges)

/** What the user does not wait for: its code is read once the first screen stands and the app rests. */
export function AfterFirstScreen() {
  const isShown = useStore(firstScreenShown)
  const [isDue, setDue] = useState(false)
  useEffect(() => {
    if (!isShown) return
    // Not every browser tells when it rests.
    if (typeof requestIdleCallback === 'undefined') return setDue(true)
    const idle = requestIdleCallback(() => setDue(true), { timeout: LATEST_MS })
    return () => cancelIdleCallback(idle)
  }, [isShown])
  return isDue ? (
    <Suspense fallback={null}>
      <Bridges />
    </Suspense>
  ) : null
}
