import { lazy, type ReactNode, Suspense, useEffect, useState } from 'react'
import { useStore } from '@/lib/use-store'
import { firstScreenShown } from '@/ui/navigation/first-screen'

const Bridges = lazy<() => ReactNode>(() =>
  // Without a network the rest of the app goes on; the next start tries again.
  import('./later-bridges').catch(() => ({ default: () => null })),
)

/** What the user does not wait for: its code is read once the first screen stands and the app rests. */
export function AfterFirstScreen() {
  const isShown = useStore(firstScreenShown)
  const [isDue, setDue] = useState(false)
  useEffect(() => {
    if (!isShown) return
    // Not every browser tells when it rests.
    if (typeof requestIdleCallback === 'undefined') return setDue(true)
    const idle = requestIdleCallback(() => setDue(true))
    return () => cancelIdleCallback(idle)
  }, [isShown])
  return isDue ? (
    <Suspense fallback={null}>
      <Bridges />
    </Suspense>
  ) : null
}
