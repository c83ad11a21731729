export interface NotificationPermission {
  granted: boolean
  /** False once the user has refused for good: only the system's settings help then. */
  canAskAgain: boolean
}

/** As the system reports it; read `content.data` and the push provider's own message in `trigger` with care. */
export interface ReceivedNotification {
  request: { identifier: string; content: { data?: unknown }; trigger: unknown }
}
export interface NotificationResponse {
  notification: ReceivedNotification
}

export interface PushToken {
  type: string
  data: unknown
}

export interface NotificationChannel {
  id: string
  name: string
  importance: 'default' | 'high'
  lockScreen: 'public' | 'private'
  badge: boolean
}

/** How a notification that arrives while the user has the app open is shown. */
export type ForegroundPresentation = 'hidden' | 'silent' | 'loud'

/** Notifications of the system. Where there are none, `isAvailable` is false, no permission is granted and nothing arrives. */
export interface Notifications {
  readonly isAvailable: boolean
  /** They arrive only while the app is open somewhere: nothing wakes it. */
  readonly needOpenApp: boolean
  getPermission(): Promise<NotificationPermission>
  requestPermission(): Promise<NotificationPermission>
  /** Creates the channel, or gives the one that exists these values. */
  setChannel(channel: NotificationChannel): Promise<void>
  /** Rejects where the device can't receive pushes. */
  getPushToken(): Promise<PushToken>
  /** Gives the token up, so that nothing sent to it arrives any more; the next one is new. */
  forgetPushToken(): Promise<void>
  subscribePushToken(listener: (token: PushToken) => void): () => void
  subscribeReceived(listener: (notification: ReceivedNotification) => void): () => void
  /** The user tapped a notification. */
  subscribeResponse(listener: (response: NotificationResponse) => void): () => void
  getLastResponse(): Promise<NotificationResponse | null>
  clearLastResponse(): Promise<void>
  /** Decides for each notification that arrives while the user has the app open. */
  setForegroundRule(rule: (notification: ReceivedNotification) => Promise<ForegroundPresentation>): void
  setBadgeCount(count: number): Promise<void>
  dismissAll(): Promise<void>
}
