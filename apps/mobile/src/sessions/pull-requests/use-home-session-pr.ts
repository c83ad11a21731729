/*
 * Gives a component the pull request information held for one session and keeps it fresh while the
 * component is mounted. The values live in the cache module: one effect hydrates it for the user,
 * another asks for a refresh at the start, on a timer and when the screen or the app comes back,
 * and useSyncExternalStore brings changes into the render. Without a key, when disabled or without
 * a device, all three rest.
 */
import { useCallback, useEffect, useSyncExternalStore } from 'react'
import { useAuth } from '@/auth/auth-context'
import {
  useDeviceConnection,
  useDeviceLinkOperations,
  useIsDeviceWithinReach,
} from '@/device-link/provider/device-link-context'
import { appState } from '@/platform/device/app-state'
import { useRemoteSessionStoreVisibility } from '../store/subscription-gate'
import {
  homeSessionPrCacheKey,
  hydrateHomeSessionPr,
  readHomeSessionPr,
  refreshHomeSessionPr,
  subscribeHomeSessionPr,
} from './home-session-pr-cache'
import { PR_STATUS_REFRESH_INTERVAL_MS } from './pr-status'
import { type HomeSessionPrInfo, loadHomeSessionPr } from './session-pull-requests'

/** The pull request of a task, asked for again only while somebody can see it and its computer can answer. */
export function useHomeSessionPr(
  deviceId: string | null | undefined,
  sessionId: string,
  enabled: boolean,
  refreshKey: unknown,
  ignoreVisibility = false,
  related = false,
): HomeSessionPrInfo | null {
  const { accountGeneration: scope, user } = useAuth()
  const userId = user?.id ?? ''
  const { invoke } = useDeviceLinkOperations()
  const { connectionEpoch } = useDeviceConnection(deviceId)
  const isOnline = useIsDeviceWithinReach(deviceId ?? '')
  const visibility = useRemoteSessionStoreVisibility()
  const key = enabled && deviceId ? homeSessionPrCacheKey(scope, deviceId, sessionId, related) : null

  useEffect(() => {
    if (key) void hydrateHomeSessionPr(scope, userId)
  }, [key, scope, userId])

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new connection is a reason to ask again
  useEffect(() => {
    // Being out of reach only stops the asking; the value held under the key is still returned
    // below.
    if (!key || !deviceId || !isOnline) return
    let retry: ReturnType<typeof setTimeout> | null = null
    const refresh = (eventful: boolean) => {
      // Each trigger passes this gate, the retry timer included. ignoreVisibility waives the
      // screen's visibility but not the app being active.
      if (appState.get() !== 'active' || !(ignoreVisibility || visibility.isActive())) return
      const wait = refreshHomeSessionPr(
        key,
        (known) => loadHomeSessionPr(invoke, deviceId, sessionId, known, related),
        { eventful, refreshKey, persist: userId ? { deviceId, related, scope, sessionId, userId } : undefined },
      )
      // A positive wait is the time in milliseconds until asking again is worthwhile. One retry at
      // most is pending; further waits are dropped until it has run.
      if (wait <= 0 || retry) return
      retry = setTimeout(() => {
        // Cleared first, or the refresh below could not schedule another retry.
        retry = null
        refresh(true)
      }, wait)
    }
    refresh(false)
    const interval = setInterval(() => refresh(false), PR_STATUS_REFRESH_INTERVAL_MS)
    const leaves = [
      visibility.onResume(() => refresh(true)),
      appState.subscribe(() => {
        if (appState.get() === 'active') refresh(true)
      }),
    ]
    // Runs on a change of dependencies as well as on unmount, so no timer or listener goes on
    // asking for an earlier key.
    return () => {
      clearInterval(interval)
      if (retry) clearTimeout(retry)
      for (const leave of leaves) leave()
    }
  }, [
    key,
    deviceId,
    sessionId,
    scope,
    userId,
    isOnline,
    refreshKey,
    ignoreVisibility,
    related,
    invoke,
    connectionEpoch,
  ])

  const subscribe = useCallback(
    (listener: () => void) => (key ? subscribeHomeSessionPr(key, listener) : () => undefined),
    [key],
  )
  const read = () => (key ? readHomeSessionPr(key) : null)
  return useSyncExternalStore(subscribe, read, read)
}
