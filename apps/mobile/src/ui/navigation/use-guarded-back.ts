import { type Href, useIsFocused, usePathname, useRouter } from 'expo-router'
import { useCallback, useEffect, useRef } from 'react'
import { goBackGuarded } from './go-back-guarded'

/** A way back that leads nowhere has shown it by then. */
const BACK_VERIFY_DELAY_MS = 200

/** Leaves the screen in any case: to where the user came from, or to the fallback when the way back does nothing. */
export function useGuardedBack(fallback: Href = '/'): () => void {
  const router = useRouter()
  const place = { path: usePathname(), isFocused: useIsFocused() }
  const latest = useRef(place)
  latest.current = place
  const check = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(check.current), [])
  return useCallback(() => {
    const { path } = latest.current
    clearTimeout(check.current)
    check.current = setTimeout(() => {
      if (latest.current.isFocused && latest.current.path === path) router.replace(fallback)
    }, BACK_VERIFY_DELAY_MS)
    goBackGuarded(router, fallback)
  }, [router, fallback])
}
