/*
 * Carries the app's notification calls to expo-notifications and translates between the two. Most
 * calls pass straight through; channels, subscriptions and the foreground rule are reshaped, so
 * that callers need only the shared types.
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
  unregisterForNotificationsAsync,
} from 'expo-notifications'
import type { Notifications } from './notifications-types'

/**
 * The shared types name these levels with plain words; a word added there needs its entry here
 * too.
 */
const IMPORTANCE = { default: AndroidImportance.DEFAULT, high: AndroidImportance.HIGH }
const VISIBILITY = { public: AndroidNotificationVisibility.PUBLIC, private: AndroidNotificationVisibility.PRIVATE }

export const notifications: Notifications = {
  isAvailable: true,
  needOpenApp: false,
  getPermission: () => getPermissionsAsync(),
  requestPermission: () => requestPermissionsAsync(),
  async setChannel({ id, name, importance, lockScreen, badge }) {
    await setNotificationChannelAsync(id, {
      name,
      importance: IMPORTANCE[importance],
      lockscreenVisibility: VISIBILITY[lockScreen],
      showBadge: badge,
    })
  },
  getPushToken: () => getDevicePushTokenAsync(),
  forgetPushToken: () => unregisterForNotificationsAsync(),
  subscribePushToken(listener) {
    const subscription = addPushTokenListener(listener)
    // Expo gives a subscription object, while the shared contract promises a function that ends
    // it.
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
  getLastResponse: () => getLastNotificationResponseAsync(),
  clearLastResponse: () => clearLastNotificationResponseAsync(),
  setForegroundRule(rule) {
    // There is one handler for the whole app, so a later rule replaces the earlier one.
    setNotificationHandler({
      async handleNotification(notification) {
        const presentation = await rule(notification)
        // 'loud' gives banner, sound and a place in the list, 'silent' only the place in the list,
        // 'hidden' none of them. The badge is left to setBadgeCount in each case.
        const isLoud = presentation === 'loud'
        return {
          shouldShowBanner: isLoud,
          shouldShowList: presentation !== 'hidden',
          shouldPlaySound: isLoud,
          shouldSetBadge: false,
        }
      },
    })
  },
  async setBadgeCount(count) {
    await setBadgeCountAsync(count)
  },
  dismissAll: () => dismissAllNotificationsAsync(),
}
