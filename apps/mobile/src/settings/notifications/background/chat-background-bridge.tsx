import { useEffect, useRef } from 'react'
import { useAuth } from '@/auth/auth-context'
import { getActiveSelfHostedRelay, subscribeSelfHostedRelayRoute } from '@/auth/self-hosted-relay'
import { getMobileEndpointForRealm } from '@/auth/session-realm'
import { type ChatClientHandle, useChatClient } from '@/chat/client/use-chat-client'
import { i18n } from '@/i18n/i18n'
import { useTranslation } from '@/i18n/use-translation'
import { createSerialQueue } from '@/lib/serial-queue'
import { subscribeNewSession } from '../account-feature'
import { notificationService } from '../notification-service'
import { readPushEnabled, readPushPreviewEnabled, subscribePushPreferences } from '../push/push-preferences'
import { readChatBackgroundEnabled, subscribeChatBackground } from './background-mode'
import { ChatNotificationsNative, followNotifications } from './chat-notifications-native'

type Auth = ReturnType<typeof useAuth>
const inOrder = createSerialQueue()

/** Tells the background service whose notifications to listen for, or that there is nobody's. Draws nothing. */
export function ChatBackgroundBridge() {
  const auth = useAuth()
  const chat = useChatClient()
  const { language } = useTranslation()
  const latest = useRef({ auth, chat })
  latest.current = { auth, chat }
  const isSignedIn = auth.initialized && auth.isAuthenticated
  // biome-ignore lint/correctness/useExhaustiveDependencies: each of them is part of what the service is told
  useEffect(() => {
    if (!ChatNotificationsNative) return
    let isLive = true
    const update = () =>
      void inOrder(async () => {
        if (isLive) await configure(latest.current.auth, latest.current.chat)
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

async function configure({ getAccessToken, isAuthenticated, user }: Auth, chat: ChatClientHandle): Promise<void> {
  const isWanted = isAuthenticated && (await readPushEnabled()) && (await readChatBackgroundEnabled())
  const isAllowed = isWanted && (await notificationService.getPermission()).granted
  const token = isAllowed ? await getAccessToken() : null
  if (!token || !user) {
    await ChatNotificationsNative?.stop()
    return
  }
  // Groups are told of as well when the chat service can't say just now who the user is to it.
  const actor = await chat.client.identity().catch(() => '')
  if (actor) await ChatNotificationsNative?.setIdentity(actor)
  await followNotifications({
    ...{ owner: chat.owner, actor, user: user.id, token },
    chatBase: chatBaseOf(chat),
    // A relay of the user's own keeps what its computers report to itself.
    taskBase: getActiveSelfHostedRelay() ? '' : getMobileEndpointForRealm(chat.realm, 'deviceLinkApiBaseUrl'),
    title: i18n.t('settings.notifications.backgroundActive'),
    stopLabel: i18n.t('settings.notifications.backgroundStop'),
    preview: await readPushPreviewEnabled(),
    language: i18n.language,
  })
}

function chatBaseOf(chat: ChatClientHandle): string {
  try {
    return chat.baseUrl()
  } catch {
    return ''
  }
}
