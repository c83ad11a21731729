/*
 * Keeps the icon's badge in step with one account while the app is active. An effect starts
 * followTaskBadge and keeps the function it returns as its cleanup. A received notification brings
 * its snapshot straight to badge.accept, while a changed preference or a return to the app runs
 * refresh, which reads the preference, sets the identity and only then fetches. isCurrent, made of
 * the abort signal, the preference, the app state and the realm, guards these paths.
 */
import { useEffect, useRef } from 'react'
import { useAuth } from '@/auth/auth-context'
import { getActiveSelfHostedRelay, subscribeSelfHostedRelayRoute } from '@/auth/self-hosted-relay'
import { getActiveMobileSessionRealm, loadMobileEndpointsForRealm } from '@/auth/session-realm'
import { CodedError } from '@/lib/coded-error'
import { useStore } from '@/lib/use-store'
import { appState } from '@/platform/device/app-state'
import { notificationService } from '../notification-service'
import { readPushEnabled, subscribePushPreferences } from '../push/push-preferences'
import { isPushSupported } from '../push/push-registration'
import { httpStatusOf } from '../push/push-targets'
import { parseTaskBadgeSnapshot, readNotificationTaskBadge } from './task-badge-snapshot'
import { applyTaskBadge, createServerTaskBadgeSync, setTaskBadgeIdentity } from './task-badge-sync'

const TASK_ACTIVITY_PATH = '/api/device-link/task-activity'
const selfHostedRelay = { get: getActiveSelfHostedRelay, subscribe: subscribeSelfHostedRelayRoute }

/** Shows on the app's icon how many tasks wait for the user or have ended unseen. Draws nothing itself. */
export function TaskBadgeBridge() {
  const { accountGeneration, apiFetch, initialized, isAuthenticated, user } = useAuth()
  const isOnOwnRelay = useStore(selfHostedRelay) !== null
  const userId = user?.id ?? ''
  const isOn = initialized && isAuthenticated && userId !== '' && isPushSupported() && !isOnOwnRelay
  const request = useRef(apiFetch)
  // Written at each render, so that a request made later uses the latest apiFetch without the
  // effect starting over when that function changes.
  request.current = apiFetch
  // biome-ignore lint/correctness/useExhaustiveDependencies: another account is another badge
  useEffect(() => {
    if (isOn) return followTaskBadge(userId, (path, options) => request.current(path, options))
  }, [isOn, userId, accountGeneration])
  return null
}

function followTaskBadge(userId: string, apiFetch: ReturnType<typeof useAuth>['apiFetch']): () => void {
  const realm = getActiveMobileSessionRealm()
  const stopping = new AbortController()
  let isEnabled = false
  let isUnsupported = false
  // Numbers the calls of refresh; one that is no longer the latest gives up after its waits.
  let preferenceReads = 0
  const isCurrent = () =>
    !stopping.signal.aborted && isEnabled && appState.get() === 'active' && getActiveMobileSessionRealm() === realm
  const assertCurrent = () => {
    if (!isCurrent()) throw new CodedError('TASK_BADGE_LIFETIME_ENDED')
  }

  const badge = createServerTaskBadgeSync({
    accountId: userId,
    isCurrent,
    apply: applyTaskBadge,
    async fetchSnapshot() {
      if (isUnsupported) return null
      const { deviceLinkApiBaseUrl } = await loadMobileEndpointsForRealm(realm)
      // Loading the endpoints takes time. If the account or the realm has changed meanwhile, this
      // throws before a request goes out.
      assertCurrent()
      const options = { cache: 'no-store', signal: stopping.signal, assertCurrent } as const
      try {
        const answer = await apiFetch(TASK_ACTIVITY_PATH, { baseUrl: deviceLinkApiBaseUrl, ...options })
        return parseTaskBadgeSnapshot(answer, userId)
      } catch (error) {
        const status = httpStatusOf(error)
        // These two say that the service has no such route: later refreshes answer null without a
        // request until this follower ends. Other errors are thrown on, and the next refresh asks
        // again.
        if (status !== 404 && status !== 405) throw error
        isUnsupported = true
        return null
      }
    },
  })
  const refresh = async () => {
    preferenceReads += 1
    const read = preferenceReads
    // Off while the preference is read, so that isCurrent holds back a snapshot that arrives in
    // between.
    isEnabled = false
    const wanted = await readPushEnabled()
    if (stopping.signal.aborted || read !== preferenceReads) return
    isEnabled = wanted
    await (wanted ? setTaskBadgeIdentity(`${realm}:${userId}`, userId) : setTaskBadgeIdentity('', '')).catch(
      () => undefined,
    )
    // Asked again, because setting the identity waits its turn in the badge queue and a newer
    // refresh may have begun.
    if (read === preferenceReads && isCurrent()) await badge.refresh()
  }
  const start = () => void refresh().catch(() => undefined)

  const listeners = [
    notificationService.subscribeReceived((notification) => {
      badge.accept(readNotificationTaskBadge(notification, userId)).catch(() => undefined)
    }),
    subscribePushPreferences((signedOut) => (signedOut ? stop() : start())),
    appState.subscribe(() => appState.get() === 'active' && start()),
  ]
  start()
  function stop(): void {
    // A sign-out and the effect's cleanup may both come here; the second call does nothing.
    if (stopping.signal.aborted) return
    stopping.abort()
    badge.dispose()
    for (const end of listeners) end()
    setTaskBadgeIdentity('', '').catch(() => undefined)
  }
  return stop
}
