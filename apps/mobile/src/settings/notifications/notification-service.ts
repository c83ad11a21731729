/*
 * Offers the platform's notifications with two methods replaced: requestPermission and
 * getPushToken, which both set the channel first. A token that fails to come also marks the push
 * service as unavailable before the error goes on to the caller.
 */
import { withDeadline } from '@/lib/abort'
import { SingleFlight } from '@/lib/single-flight'
import { notifications } from '@/platform/notifications/notifications'
import type {
  NotificationChannel,
  NotificationPermission,
  PushToken,
} from '@/platform/notifications/notifications-types'
import { BRAND_NAME } from '@/theme/brand'
import { setAndroidPushAvailability } from './push/push-availability'

const CHANNEL: NotificationChannel = {
  id: 'chat-messages',
  name: BRAND_NAME,
  importance: 'high',
  lockScreen: 'private',
  badge: true,
}
const TOKEN_TIMEOUT_MS = 8_000
const tokenFetch = new SingleFlight<'token', PushToken>()

/** The system's notifications. Android shows none without a channel, so that stands before anything is asked. */
export const notificationService = {
  ...notifications,
  // Stands after the spread, so that it replaces the platform's method of the same name.
  async requestPermission(): Promise<NotificationPermission> {
    await notifications.setChannel(CHANNEL)
    return notifications.requestPermission()
  },
  /** Phones without the push service may never answer. */
  getPushToken: (): Promise<PushToken> =>
    tokenFetch.run('token', async () => {
      try {
        await notifications.setChannel(CHANNEL)
        const late = () => new Error('GOOGLE_PUSH_TIMEOUT')
        return await withDeadline(notifications.getPushToken(), TOKEN_TIMEOUT_MS, undefined, late)
      } catch (error) {
        // A channel that could not be set ends here too, and counts as unavailable just like a
        // late token.
        setAndroidPushAvailability('unavailable')
        throw error
      }
    }),
}
