/*
 * Keeps the system's surface in step with the sessions of the signed-in user while the app runs.
 * One effect per account builds two workers, createAgentActivitySync for what is shown locally and
 * startActivityPushSync for the cloud's tokens, and drives them from store changes, a minute timer
 * and the app coming to the front. The effect reads texts, token getter and connection through a
 * ref, so a change in these does not tear it down. Its clean-up ends the subscriptions and both
 * workers.
 */
import { useEffect, useRef } from 'react'
import { useAuth } from '@/auth/auth-context'
import { useDeviceLinkState } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { every } from '@/lib/clock'
import { appState } from '@/platform/device/app-state'
import { buildSessionDeepLinkUrl } from '@/sessions/rich-text/links/session-links'
import { remoteSessionStore } from '@/sessions/store/remote-session-store'
import { type AgentActivityModule, agentActivityNative } from './activity-native'
import { activityAccountScope, startActivityPushSync } from './activity-push-sync'
import { createAgentActivitySync } from './agent-activity-sync'
import { type AgentActivityState, projectAgentActivity } from './project-agent-activity'

const URL_SCHEME = 'zephyn'
const REPEAT_MS = 60_000

/** Shows the agents' work on the system's own surface, where there is one. Draws nothing itself. */
export function AgentActivityBridge() {
  return agentActivityNative ? <AgentActivity native={agentActivityNative} /> : null
}

function AgentActivity({ native }: { native: AgentActivityModule }) {
  const { t } = useTranslation()
  const { accountGeneration, getAccessToken, isAuthenticated, user } = useAuth()
  const isOnline = useDeviceLinkState(({ status }) => status === 'online')
  const userId = isAuthenticated ? (user?.id ?? '') : ''
  const details = {
    attention: t('devices.companions.avatarStatus.awaiting'),
    error: t('devices.companions.avatarStatus.error'),
    completed: t('devices.companions.avatarStatus.done'),
    running: t('devices.companions.avatarStatus.running'),
  }
  const latest = useRef({ details, getAccessToken, isOnline })
  latest.current = { details, getAccessToken, isOnline }

  // biome-ignore lint/correctness/useExhaustiveDependencies: another account is another activity
  useEffect(() => {
    // Without a user nothing starts; the clean-up of the previous effect has already ended the old
    // account's work.
    if (!userId) return
    // Offline gives undefined rather than null, so the surface is marked stale instead of emptied.
    const read = keepWhileSame(() => (latest.current.isOnline ? projectSessions(latest.current.details) : undefined))
    const activity = createAgentActivitySync(read, native)
    const accountScope = activityAccountScope(userId)
    // Called before the pushes start, because a registration with another scope is skipped there;
    // a failure is ignored.
    native.configureAccount(accountScope).catch(() => undefined)
    const pushes = startActivityPushSync({
      accountScope,
      labels: latest.current.details,
      urlScheme: URL_SCHEME,
      getAccessToken: () => latest.current.getAccessToken(),
      onRegistered: () => undefined,
    })
    const sync = () => activity.sync()
    const endings = [
      remoteSessionStore.subscribeHomeStatus(sync),
      every(REPEAT_MS, sync),
      appState.subscribe(() => {
        if (appState.get() !== 'active') return
        // Coming to the front skips the local spacing, while the push refresh still keeps its own
        // 30 seconds.
        activity.sync(true)
        void pushes.sync(true)
      }),
      activity.dispose,
      pushes.dispose,
    ]
    sync()
    return () => {
      for (const end of endings) end()
    }
  }, [native, userId, accountGeneration])
  return null
}

const projectSessions = (details: Parameters<typeof projectAgentActivity>[2]) =>
  projectAgentActivity(
    remoteSessionStore.getSessions(),
    ({ id, deviceLinkDeviceId }) => remoteSessionStore.getSessionLiveActivity(id, deviceLinkDeviceId),
    details,
    ({ id, deviceLinkDeviceId }) =>
      buildSessionDeepLinkUrl({ sessionId: id, ...(deviceLinkDeviceId && { deviceId: deviceLinkDeviceId }) }),
  )

/** The surface is only told of what differs. */
function keepWhileSame(read: () => AgentActivityState | null | undefined) {
  let last: AgentActivityState | null | undefined
  return () => {
    const next = read()
    // createAgentActivitySync compares by identity and each projection builds a new object, so an
    // equal one must give back the old reference, or every store change would count as a new
    // state.
    if (JSON.stringify(next) !== JSON.stringify(last)) last = next
    return last
  }
}
