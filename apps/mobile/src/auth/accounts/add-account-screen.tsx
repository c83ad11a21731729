import { useRouter } from 'expo-router'
import { useCallback, useEffect, useRef } from 'react'
import { useAuth } from '../auth-context'
import { LoginScreen } from '../login/login-screen'

/** Nothing of the earlier account may wait behind the new one's home. */
function returnHome(router: ReturnType<typeof useRouter>): void {
  if (router.canDismiss()) router.dismissAll()
  router.replace('/devices')
}

/** Signs in to one more account; leaving it in any way returns to the present one. */
export function AddAccountScreen() {
  const router = useRouter()
  const { initialized, isAuthenticated, loginState, beginAddAccount, cancelAddAccount } = useAuth()
  const isCompleted = loginState?.step === 'completed'
  const settled = useRef(false)
  const closing = useRef(false)

  // Also when the screen is opened by itself, as a reload of the browser does.
  const isReady = initialized && isAuthenticated
  // biome-ignore lint/correctness/useExhaustiveDependencies: begins once; a finished sign-in must not begin another
  useEffect(() => {
    if (isReady && !isCompleted) beginAddAccount()
  }, [isReady])

  useEffect(() => {
    if (!isCompleted) return
    settled.current = true
    returnHome(router)
  }, [isCompleted, router])

  const close = useCallback(async () => {
    if (closing.current) return
    closing.current = true
    try {
      await cancelAddAccount()
      settled.current = true
      returnHome(router)
    } catch {
      // The screen says what went wrong, and can be closed again.
    } finally {
      closing.current = false
    }
  }, [cancelAddAccount, router])

  useEffect(
    () => () => {
      if (!settled.current && !closing.current) cancelAddAccount().catch(() => undefined)
    },
    [cancelAddAccount],
  )
  return <LoginScreen additionalAccount onClose={close} />
}
