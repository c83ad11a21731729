/*
 * Runs two effects while someone is signed in: one brings the registration up to date at sign-in,
 * on a change of account, relay route or Skein scope, and at each return to the foreground; the
 * other passes on tokens as the system reports them. Both check the stored preference first and
 * stop acting once their cleanup has run. Failures are swallowed, since a later event starts
 * another attempt.
 */
import { useEffect, useRef } from 'react'
import { useAuth } from '@/auth/auth-context'
import { getSelfHostedRelayRouteGeneration, subscribeSelfHostedRelayRoute } from '@/auth/self-hosted-relay'
import { mobileSkeinScope } from '@/device-link/skein/skein-preferences'
import { readText } from '@/lib/read-record'
import { useStore } from '@/lib/use-store'
import { appState } from '@/platform/device/app-state'
import type { PushToken } from '@/platform/notifications/notifications-types'
import { notificationService } from '../notification-service'
import { readPushEnabled } from './push-preferences'
import { retryPendingUnregister, syncPushRegistration } from './push-registration'

const relayRoute = { get: getSelfHostedRelayRouteGeneration, subscribe: subscribeSelfHostedRelayRoute }

/** Keeps the cloud's way to this device in step with the account, the relay and the token of the system. */
export function usePushRegistration(): void {
  const { accountGeneration, apiFetch, initialized, isAuthenticated, user } = useAuth()
  const isSignedIn = initialized && isAuthenticated
  const userId = user?.id
  const route = useStore(relayRoute)
  const skein = useStore(mobileSkeinScope)
  const request = useRef(apiFetch)
  // Renewed at each render, so long-lived callbacks use the latest function without it having to
  // restart the effects.
  request.current = apiFetch

  // biome-ignore lint/correctness/useExhaustiveDependencies: each of them may lead to another registration
  useEffect(() => {
    if (!isSignedIn) return
    let isOver = false
    const sync = async () => {
      await retryPendingUnregister(request.current)
      // Checked on both sides of the read, because the effect may be cleaned up during either
      // await.
      if (isOver || !(await readPushEnabled()) || isOver) return
      await syncPushRegistration({ enabled: true, apiFetch: request.current })
    }
    const start = () => void sync().catch(() => undefined)
    start()
    const stop = appState.subscribe(() => appState.get() === 'active' && start())
    return () => {
      isOver = true
      stop()
    }
  }, [accountGeneration, isSignedIn, userId, route, skein])

  // biome-ignore lint/correctness/useExhaustiveDependencies: each account begins anew
  useEffect(() => {
    if (!isSignedIn) return
    let isOver = false
    let lastKey = ''
    const register = async (token: PushToken) => {
      const key = `${token.type}:${token.data}`
      if (!readText(token.data)?.trim() || key === lastKey) return
      // Set before the first await, so that the same token reported again meanwhile is dropped.
      lastKey = key
      const outcome = await readPushEnabled()
        .then((enabled) =>
          enabled && !isOver
            ? syncPushRegistration({ enabled: true, apiFetch: request.current, deviceToken: token })
            : null,
        )
        .catch(() => null)
      // What did not arrive is tried again when the system reports it again.
      if (outcome !== 'registered' && lastKey === key) lastKey = ''
    }
    const stop = notificationService.subscribePushToken((token) => void register(token))
    return () => {
      isOver = true
      stop()
    }
  }, [accountGeneration, isSignedIn])
}
