/*
 * Runs the hooks that tie the system's notifications to the signed-in account and the open screen.
 * useForegroundRule sets two callbacks once; they are called later, for each notification, and
 * read the current state from a ref.
 */
import { useGlobalSearchParams, usePathname } from 'expo-router'
import { useEffect, useRef } from 'react'
import { useAuth } from '@/auth/auth-context'
import { appState } from '@/platform/device/app-state'
import { ChatBackgroundBridge } from './background/chat-background-bridge'
import { configureForegroundNotificationBehavior, isNotificationRouteVisible } from './foreground-notifications'
import { isPushSupported } from './push/push-registration'
import { usePushRegistration } from './push/use-push-registration'
import { useSealedNotifications } from './sealed/use-sealed-notifications'
import { useNotificationTaps } from './taps/use-notification-taps'

/** Connects the system's notifications with the account and the screens. */
export function PushNotificationsBridge() {
  // The support test has a component of its own, so that the hooks in Notifications are not called
  // conditionally.
  return isPushSupported() ? <Notifications /> : null
}

function Notifications() {
  useForegroundRule()
  usePushRegistration()
  useNotificationTaps()
  useSealedNotifications()
  return <ChatBackgroundBridge />
}

function useForegroundRule(): void {
  const { initialized, isAuthenticated } = useAuth()
  const pathname = usePathname()
  const { deviceId, threadRootId } = useGlobalSearchParams<{ deviceId?: string; threadRootId?: string }>()
  const now = { isSignedIn: initialized && isAuthenticated, onScreen: { pathname, deviceId, threadRootId } }
  const latest = useRef(now)
  // Without this the callbacks below, made once, would keep the route and the sign-in state of the
  // first render.
  latest.current = now
  useEffect(() => {
    configureForegroundNotificationBehavior(
      (route) => appState.get() === 'active' && isNotificationRouteVisible(route, latest.current.onScreen),
      () => latest.current.isSignedIn,
    )
  }, [])
}
