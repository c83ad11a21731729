import { useEffect, useRef } from 'react'
import { useAuth } from '@/auth/auth-context'
import { getActiveSelfHostedRelay, subscribeSelfHostedRelayRoute } from '@/auth/self-hosted-relay'
import { getActiveMobileSessionRealm, getMobileEndpointForRealm } from '@/auth/session-realm'
import { i18n } from '@/i18n/i18n'
import { useTranslation } from '@/i18n/use-translation'
import { createSerialQueue } from '@/lib/serial-queue'
import { subscribeNewSession } from '../account-feature'
import { notificationService } from '../notification-service'
import { readPushEnabled, readPushPreviewEnabled, subscribePushPreferences } from '../push/push-preferences'
import { readChatBackgroundEnabled, subscribeChatBackground } from './background-mode'
import { ChatNotificationsNative } from './chat-notifications-native'

type Auth = ReturnType<typeof useAuth>
const inOrder = createSerialQueue()

/** Tells the background service whose notifications to listen for, or that there is nobody's. Draws nothing. */
export function ChatBackgroundBridge() {
  const auth = useAuth()
  const { language } = useTranslation()
  const latest = useRef(auth)
  latest.current = auth
  const isSignedIn = auth.initialized && auth.isAuthenticated
  // biome-ignore lint/correctness/useExhaustiveDependencies: each of them is part of what the service is told
  useEffect(() => {
    if (!ChatNotificationsNative) return
    let isLive = true
    const update = () =>
      void inOrder(async () => {
        if (isLive) await configure(latest.current)
      }).catch(() => undefined)
    const listeners = [
      subscribePushPreferences(update),
      subscribeChatBackground(update),
      // The service asks with the token that it was given.
      subscribeNewSession(update),
      ChatNotificationsNative.subscribeTokenRefused?.(update),
      subscribeSelfHostedRelayRoute(update),
    ]
    update()
    return () => {
      isLive = false
      for (const end of listeners) end?.()
    }
  }, [isSignedIn, auth.accountGeneration, auth.user?.id, language])
  return null
}

async function configure({ accountGeneration, getAccessToken, isAuthenticated, user }: Auth): Promise<void> {
  const isWanted = isAuthenticated && (await readPushEnabled()) && (await readChatBackgroundEnabled())
  const isAllowed = isWanted && (await notificationService.getPermission()).granted
  const token = isAllowed ? await getAccessToken() : null
  const realm = getActiveMobileSessionRealm()
  // A relay of the user's own keeps what its computers report to itself.
  const taskBase = getActiveSelfHostedRelay() ? '' : getMobileEndpointForRealm(realm, 'deviceLinkApiBaseUrl')
  if (!token || !user || !taskBase) {
    await ChatNotificationsNative?.stop()
    return
  }
  await ChatNotificationsNative?.configureNotifications?.({
    owner: `${user.id}:${accountGeneration}:${realm}`,
    actor: '',
    chatBase: '',
    taskBase,
    user: user.id,
    token,
    title: i18n.t('settings.notifications.backgroundActive'),
    stopLabel: i18n.t('settings.notifications.backgroundStop'),
    preview: await readPushPreviewEnabled(),
    language: i18n.language,
  })
}
