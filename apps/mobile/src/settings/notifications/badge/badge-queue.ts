import { createSerialQueue } from '@/lib/serial-queue'
import { notifications } from '@/platform/notifications/notifications'

/** Whatever touches the badge, in the order in which it was asked for. */
export const queueNotificationBadgeUpdate = createSerialQueue()

/** Takes away all that still tells of the last account. */
export const clearNotificationBadge = (): Promise<void> =>
  queueNotificationBadgeUpdate(async () => {
    try {
      await notifications.dismissAll()
    } finally {
      await notifications.setBadgeCount(0)
    }
  })
