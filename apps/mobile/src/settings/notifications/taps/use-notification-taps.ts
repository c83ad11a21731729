import { useEffect, useRef } from 'react'
import { useAuth } from '@/auth/auth-context'
import { subscribeMobileSkeinPushScope } from '@/device-link/skein/skein-push'
import { appState } from '@/platform/device/app-state'
import { pushRoute } from '@/ui/navigation/guarded-push'
import { ChatNotificationsNative } from '../background/chat-notifications-native'
import { notificationService } from '../notification-service'
import { claimNotificationRoute, takeAliyunNotification, takeNotificationResponse } from './opened-notifications'

/** A tap on a notification leads to what it tells of, also when it started the app or nobody is signed in yet. */
export function useNotificationTaps(): void {
  const { accountGeneration, initialized, isAuthenticated } = useAuth()
  const isSignedIn = initialized && isAuthenticated
  const canOpen = useRef(isSignedIn)
  canOpen.current = isSignedIn

  // A sign-in may be what a tap has waited for.
  // biome-ignore lint/correctness/useExhaustiveDependencies: a switch of account is one too
  useEffect(() => {
    if (isSignedIn) void openTappedRoute()
  }, [isSignedIn, accountGeneration])
  useEffect(() => {
    const open = () => {
      if (canOpen.current) void openTappedRoute()
    }
    const take = (response: unknown) => {
      if (!takeNotificationResponse(response)) return
      notificationService.clearLastResponse().catch(() => undefined)
      open()
    }
    const takeAliyun = (payload: string) => {
      if (takeAliyunNotification(payload)) open()
      ChatNotificationsNative?.clearLastAliyunNotification?.(payload).catch(() => undefined)
    }
    /** What started the app, or was tapped while it slept. */
    const look = () => {
      notificationService.getLastResponse().then(take, () => undefined)
      ChatNotificationsNative?.getLastAliyunNotification?.().then(
        (payload) => payload && takeAliyun(payload),
        () => undefined,
      )
    }
    const aliyun = ChatNotificationsNative?.getLastAliyunNotification
      ? ChatNotificationsNative.addListener?.('aliyunNotificationOpened', ({ body }) => takeAliyun(body))
      : undefined
    const stop = [
      notificationService.subscribeResponse(take),
      appState.subscribe(() => appState.get() === 'active' && look()),
      subscribeMobileSkeinPushScope(() => open()),
    ]
    look()
    return () => {
      aliyun?.remove()
      for (const end of stop) end()
    }
  }, [])
}

async function openTappedRoute(): Promise<void> {
  const route = await claimNotificationRoute()
  if (route) pushRoute(route)
}
