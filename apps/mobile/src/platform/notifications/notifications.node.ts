/*
 * Plays the system's notifications in memory, so that tests can act as the phone. Calls on
 * `notifications` read and change `testPhone`, whose own methods send events through the channels
 * to whoever subscribed. All of this is module state: listeners, the rule and changed values stay
 * until something resets them.
 */
import type {
  ForegroundPresentation,
  NotificationChannel,
  NotificationPermission,
  NotificationResponse,
  Notifications,
  PushToken,
  ReceivedNotification,
} from './notifications-types'

function channel<Event>() {
  const listeners = new Set<(event: Event) => void>()
  return {
    emit(event: Event) {
      // Goes over a copy, so listeners that come or go during the round don't change it.
      for (const listener of [...listeners]) listener(event)
    },
    subscribe(listener: (event: Event) => void) {
      // A function subscribed twice is held once, and either of its unsubscribers removes it.
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
  }
}
const tokens = channel<PushToken>()
const received = channel<ReceivedNotification>()
const responses = channel<NotificationResponse>()
let foregroundRule: Parameters<Notifications['setForegroundRule']>[0] = async () => 'hidden'

/** The phone that tests play: what it would answer, and what the app left on it. */
export const testPhone = {
  permission: { granted: true, canAskAgain: true } as NotificationPermission,
  pushToken: { type: 'android', data: 'push-token' } as PushToken | null,
  forgottenTokens: [] as unknown[],
  lastResponse: null as NotificationResponse | null,
  badge: 0,
  channels: new Map<string, NotificationChannel>(),
  /** Tells how the notification would be shown while the app is open. */
  async receive(notification: ReceivedNotification): Promise<ForegroundPresentation> {
    // Listeners hear of it even when the rule then answers 'hidden'.
    received.emit(notification)
    return foregroundRule(notification)
  },
  tap(response: NotificationResponse): void {
    // Stored first, so a listener that calls getLastResponse already finds it.
    testPhone.lastResponse = response
    responses.emit(response)
  },
  renewPushToken(token: PushToken): void {
    testPhone.pushToken = token
    tokens.emit(token)
  },
}

export const notifications: Notifications = {
  isAvailable: true,
  needOpenApp: false,
  getPermission: async () => testPhone.permission,
  requestPermission: async () => testPhone.permission,
  async setChannel(value) {
    testPhone.channels.set(value.id, value)
  },
  async getPushToken() {
    if (!testPhone.pushToken) throw new Error('No push service')
    return testPhone.pushToken
  },
  async forgetPushToken() {
    // The old token is noted before it is replaced: the first call notes 'push-token' and leaves
    // 'push-token-2'. Token listeners are not told.
    testPhone.forgottenTokens.push(testPhone.pushToken?.data)
    testPhone.pushToken = { type: 'android', data: `push-token-${testPhone.forgottenTokens.length + 1}` }
  },
  subscribePushToken: tokens.subscribe,
  subscribeReceived: received.subscribe,
  subscribeResponse: responses.subscribe,
  getLastResponse: async () => testPhone.lastResponse,
  async clearLastResponse() {
    testPhone.lastResponse = null
  },
  setForegroundRule(rule) {
    foregroundRule = rule
  },
  async setBadgeCount(count) {
    testPhone.badge = count
  },
  async dismissAll() {},
}
