import { type BrowserNotification, browserNotifications } from './browser-notifications.web'
import type { NotificationPermission, NotificationResponse, Notifications } from './notifications-types'

const nothing = () => () => undefined

const readPermission = (): NotificationPermission => ({
  granted: Notification.permission === 'granted',
  canAskAgain: Notification.permission === 'default',
})

const asResponse = ({ id, ...data }: BrowserNotification): NotificationResponse => ({
  notification: { request: { identifier: id, content: { data }, trigger: null } },
})

/** No push service reaches a page here: what arrives is heard by an open tab and shown by the service worker. */
export const notifications: Notifications = {
  isAvailable: 'Notification' in window && 'serviceWorker' in navigator,
  needOpenApp: true,
  getPermission: async () => readPermission(),
  async requestPermission() {
    // Within the tap that asked for it: browsers refuse the question later.
    await Notification.requestPermission()
    return readPermission()
  },
  async setChannel() {},
  getPushToken: () => Promise.reject(new Error('No push service reaches this browser')),
  async forgetPushToken() {},
  subscribePushToken: nothing,
  subscribeReceived: (listener) =>
    browserNotifications.subscribeReceived((notification) => listener(asResponse(notification).notification)),
  subscribeResponse: (listener) =>
    browserNotifications.subscribeOpened((notification) => listener(asResponse(notification))),
  // A tap without an open tab opens one at the right address.
  getLastResponse: async () => null,
  async clearLastResponse() {},
  setForegroundRule(rule) {
    browserNotifications.setRule((notification) => rule(asResponse(notification).notification))
  },
  async setBadgeCount(count) {
    if (count > 0) await navigator.setAppBadge?.(count)
    else await navigator.clearAppBadge?.()
  },
  dismissAll: browserNotifications.dismissAll,
}
