import { backgroundNotifications } from '@/platform/notifications/background-notifications'

/** Notifies without a push service; null where this device has no such thing. */
export const ChatNotificationsNative = backgroundNotifications

/** The cloud may send badge counts for the module to draw while the app is closed. */
export const supportsTaskBadgePush = (): boolean =>
  Boolean(ChatNotificationsNative?.setTaskBadgeIdentity && ChatNotificationsNative.applyTaskBadge)
