/**
 * Opens and shows notifications that were sealed for this device, also while nobody has the app in front. What it goes by
 * belongs to a scope: the next one begins with nothing.
 */
export interface SealedNotifications {
  /** Ends what was configured before. Gives the ticket for the next configuration. */
  beginNotificationScope(): string
  /** Ignored with an old ticket. */
  configureNotifications(ticket: string, configuration: string): Promise<void>
  /** On devices that no push service reaches: the token for which they listen themselves. */
  getListeningToken?(): Promise<string>
}
