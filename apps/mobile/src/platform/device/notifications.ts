/*
 * Maps the app's notification calls onto Expo's. The app's words for importance and lock screen
 * become Android's constants, and each subscription comes back as a function that ends it. The
 * rule given to `setForegroundRule` is asked about notifications that arrive while the app is in
 * front.
 */
import {
  AndroidImportance,
  AndroidNotificationVisibility,
  addNotificationReceivedListener,
  addNotificationResponseReceivedListener,
  addPushTokenListener,
  clearLastNotificationResponseAsync,
  dismissAllNotificationsAsync,
  getDevicePushTokenAsync,
  getLastNotificationResponseAsync,
  getPermissionsAsync,
  requestPermissionsAsync,
  setBadgeCountAsync,
  setNotificationChannelAsync,
  setNotificationHandler,
} from 'expo-notifications'
import type { Notifications } from './notifications-types'

const IMPORTANCE = { default: AndroidImportance.DEFAULT, high: AndroidImportance.HIGH }
const VISIBILITY = { public: AndroidNotificationVisibility.PUBLIC, private: AndroidNotificationVisibility.PRIVATE }

export const notifications: Notifications = {
  isAvailable: true,
  getPermission: () => getPermissionsAsync(),
  requestPermission: () => requestPermissionsAsync(),
  // Android keeps a channel under its id: calling again can rename it, but cannot raise its
  // importance.
  async setChannel({ id, name, importance, lockScreen, badge }) {
    await setNotificationChannelAsync(id, {
      name,
      importance: IMPORTANCE[importance],
      lockscreenVisibility: VISIBILITY[lockScreen],
      showBadge: badge,
    })
  },
  getPushToken: () => getDevicePushTokenAsync(),
  subscribePushToken(listener) {
    const subscription = addPushTokenListener(listener)
    return () => subscription.remove()
  },
  subscribeReceived(listener) {
    const subscription = addNotificationReceivedListener(listener)
    return () => subscription.remove()
  },
  subscribeResponse(listener) {
    const subscription = addNotificationResponseReceivedListener(listener)
    return () => subscription.remove()
  },
  // The response stays after it was read. Without `clearLastResponse`, a later call can give the
  // same tap again.
  getLastResponse: () => getLastNotificationResponseAsync(),
  clearLastResponse: () => clearLastNotificationResponseAsync(),
  setForegroundRule(shouldShow) {
    setNotificationHandler({
      async handleNotification(notification) {
        // One answer governs banner, list and sound together. The badge stays out of it, as its
        // number is set through `setBadgeCount`.
        const shown = await shouldShow(notification)
        return { shouldShowBanner: shown, shouldShowList: shown, shouldPlaySound: shown, shouldSetBadge: false }
      },
    })
  },
  async setBadgeCount(count) {
    await setBadgeCountAsync(count)
  },
  dismissAll: () => dismissAllNotificationsAsync(),
}
