import { backgroundNotifications } from '@/platform/notifications/background-notifications'
import type {
  BackgroundNotificationSettings,
  BackgroundNotifications,
} from '@/platform/notifications/background-notifications-types'

/** Notifies without a push service; null where this device has no such thing. */
export const ChatNotificationsNative = backgroundNotifications

/** The cloud may send badge counts for the module to draw while the app is closed. */
export const supportsTaskBadgePush = (): boolean =>
  Boolean(ChatNotificationsNative?.setTaskBadgeIdentity && ChatNotificationsNative.applyTaskBadge)

/** Has the service listen to all that this account has; without any service to listen to, it ends. */
export async function followNotifications(
  settings: BackgroundNotificationSettings,
  service: BackgroundNotifications | null = ChatNotificationsNative,
): Promise<void> {
  const { owner, actor, chatBase, taskBase, token, title, stopLabel, preview, language } = settings
  if (service?.configureNotifications) {
    await (chatBase || taskBase ? service.configureNotifications(settings) : service.stop())
  } else if (actor && chatBase) {
    await service?.configure?.(owner, actor, chatBase, token, title, stopLabel, preview, language)
  }
}
