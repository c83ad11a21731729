/**
 * GET, as long as the connection stands: a line of JSON for each `NotificationEvent`, an empty line as a sign of life.
 * `after` names the last event seen; without it only new ones come. `language` and `preview` (1 or 0) shape the texts.
 */
export const NOTIFICATION_EVENTS_PATH = '/api/device-link/notification-events'
/** The same of the chat service, behind its "/v1". */
export const CHAT_NOTIFICATION_EVENTS_PATH = '/notification-events'
/** Of a peer network's service, for devices without a push service: each line is a notification that only they can open. */
export const SEALED_EVENTS_PATH = '/api/skein/notification-events'
export const NOTIFICATION_EVENTS_SIGN_OF_LIFE_MS = 20_000

export interface NotificationEvent {
  id: string
  /** A later event with the same one takes its place. */
  collapseId: string
  title: string
  body: string
  /** Empty for one that only brings new counts. */
  deepLink: string
  taskActivity?: Record<string, unknown>
}
