/*
 * Answers for notifications in the browser without doing anything. Permission reads as refused for
 * good, and a subscription gives back a function without effect. Only `getPushToken` rejects,
 * since it has no token to return.
 */
import type { Notifications } from './notifications-types'

const refused = async () => ({ granted: false, canAskAgain: false })
const nothing = () => () => undefined

/** The cloud sends pushes to phones only. */
export const notifications: Notifications = {
  isAvailable: false,
  getPermission: refused,
  requestPermission: refused,
  async setChannel() {},
  getPushToken: () => Promise.reject(new Error('This browser receives no pushes')),
  subscribePushToken: nothing,
  subscribeReceived: nothing,
  subscribeResponse: nothing,
  getLastResponse: async () => null,
  async clearLastResponse() {},
  setForegroundRule() {},
  async setBadgeCount() {},
  async dismissAll() {},
}
