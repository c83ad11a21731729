import { lazy, type ReactNode, Suspense } from 'react'
import { useForcedUpdate } from '@/settings/updates/forced/forced-update'

const ForcedUpdateScreen = lazy(async () => ({
  default: (await import('@/settings/updates/forced/forced-update-screen')).ForcedUpdateScreen,
}))

/** A version that may not be used any longer shows nothing but the way to the next one. */
export function UnlessUpdateForced({ children }: { children: ReactNode }) {
  const target = useForcedUpdate()
  if (!target) return children
  return (
    <Suspense fallback={null}>
      <ForcedUpdateScreen target={target} />
    </Suspense>
  )
}
