/** Whose news to follow, and the words with which the service shows itself. */
export interface BackgroundNotificationSettings {
  /** Changes with the account, its realm and each new sign-in. */
  owner: string
  actor: string
  /** Empty for a service that is not to be followed. */
  chatBase: string
  taskBase: string
  user: string
  token: string
  title: string
  stopLabel: string
  /** Notifications may say what they are about. */
  preview: boolean
  language: string
}

/**
 * Shows notifications by listening to the cloud itself, for devices that no push service reaches. What is optional
 * belongs to Android: its second push channel and a badge that is drawn while the app is closed.
 */
export interface BackgroundNotifications {
  /** True when the user has paused it by its own button. */
  isPaused(): Promise<boolean>
  stop(): Promise<void>
  resume(): Promise<void>
  configureNotifications?(settings: BackgroundNotificationSettings): Promise<void>
  /** Of packages that are older than the scripts in them: they follow groups alone. */
  configure?(
    owner: string,
    actor: string,
    chatBase: string,
    token: string,
    title: string,
    stopLabel: string,
    preview: boolean,
    language: string,
  ): Promise<void>
  setIdentity(actor: string): Promise<void>
  /** The cloud no longer takes the token that the service was given. */
  subscribeTokenRefused?(listener: () => void): () => void
  getAliyunPushToken?(): Promise<string | null>
  getLastAliyunNotification?(): Promise<string | null>
  clearLastAliyunNotification?(payload: string): Promise<void>
  setTaskBadgeIdentity?(identity: string, accountId: string): Promise<void>
  applyTaskBadge?(snapshot: string): Promise<void>
  addListener?(event: 'aliyunNotificationOpened', listener: (event: { body: string }) => void): { remove(): void }
}
