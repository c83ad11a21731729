/*
 * Keeps the phone's notification state in a JSON file and offers it to the app through Expo's
 * notification modules. An arriving push is either listed at once or, with the app in front, first
 * put to the app's handler, whose answer decides. Permission, token count, badge and list are on
 * disk and survive a restart; waiting and tapped notifications live only in this object. `connect`
 * has to come before events can reach the app.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { SandboxControl } from 'sandbox/control'
import type { NotificationEvent } from 'tamber-shared/notifications'

type Emitter = { emit(name: string, ...args: unknown[]): void }
interface Behaviour {
  shouldShowList: boolean
}
interface Kept {
  isAllowed: boolean
  /** How many push tokens the phone has had. */
  tokens: number
  badge: number
  shown: NotificationEvent[]
}

const NEW: Kept = { isAllowed: false, tokens: 1, badge: 0, shown: [] }

/** The system's notifications: what the push service brings, and the number on the app's icon. They outlive the app. */
export class Tray {
  private readonly path: string
  /**
   * Notifications that arrived with the app in front, by id, until its handler says whether to
   * list them.
   */
  private readonly waiting = new Map<string, NotificationEvent>()
  private app: Record<string, Emitter> = {}
  /** The notification that started the app, or was tapped while it ran. */
  private tapped: NotificationEvent | null = null
  private readonly isAppInFront: () => boolean

  constructor(folder: string, isAppInFront: () => boolean) {
    this.path = join(folder, 'tray.json')
    this.isAppInFront = isAppInFront
  }

  /**
   * Read from disk at each access, so a new tray over the same folder goes on where the last one
   * stopped. Without a file the phone counts as new: no permission, first token, empty list.
   */
  private get kept(): Kept {
    return existsSync(this.path) ? JSON.parse(readFileSync(this.path, 'utf8')) : NEW
  }
  /**
   * Merges over what the file holds now, so callers name only the fields they change.
   */
  private keep(change: Partial<Kept>): void {
    writeFileSync(this.path, JSON.stringify({ ...this.kept, ...change }))
  }
  private get token(): string {
    // Unregistering raises the count, so the token changes from ending in 1 to ending in 2, and
    // pushes are from then on asked for under the new one.
    return `${this.path} ${this.kept.tokens}`
  }

  get badge(): number {
    return this.kept.badge
  }
  get titles(): string[] {
    return this.kept.shown.map(({ title, body }) => `${title}: ${body}`)
  }

  /** What the push service has for this phone arrives. */
  async receive({ takePushes }: SandboxControl): Promise<void> {
    for (const event of await takePushes(this.token)) {
      if (!this.isAppInFront()) this.show(event)
      else {
        // Stored before the events are emitted, because the handler's answer looks it up by id.
        this.waiting.set(event.id, event)
        this.app.ExpoNotificationsEmitter?.emit('onDidReceiveNotification', toNative(event))
        const asked = { id: event.id, notification: toNative(event) }
        this.app.ExpoNotificationsHandlerModule?.emit('onHandleNotification', asked)
      }
    }
  }

  /** Takes a notification out of the list, as a tap does. */
  take(title: string): NotificationEvent {
    // The newest comes first in the list, so of several with the same title the newest is taken.
    // Only that one is removed, by its id.
    const event = this.kept.shown.find((shown) => shown.title === title)
    if (!event) throw new Error(`There is no notification "${title}", only ${this.titles.join(', ') || 'none'}`)
    this.keep({ shown: this.kept.shown.filter(({ id }) => id !== event.id) })
    return event
  }
  open(event: NotificationEvent): void {
    // Remembered as well as emitted: an app that this tap starts has no listener yet and asks for
    // the last response later.
    this.tapped = event
    this.app.ExpoNotificationsEmitter?.emit('onDidReceiveNotificationResponse', toResponse(event))
  }

  connect(app: Record<string, Emitter>): void {
    this.app = app
  }

  private show(event: NotificationEvent): void {
    if (!event.deepLink || !this.kept.isAllowed) return
    // A notification with the same `collapseId` is replaced, and the new one goes to the top.
    this.keep({ shown: [event, ...this.kept.shown.filter(({ collapseId }) => collapseId !== event.collapseId)] })
  }

  readonly modules = {
    ExpoBackgroundNotificationTasksModule: {},
    ExpoBadgeModule: {
      getBadgeCountAsync: async () => this.badge,
      setBadgeCountAsync: async (badge: number) => {
        this.keep({ badge })
        return true
      },
    },
    ExpoNotificationCategoriesModule: {},
    ExpoNotificationChannelGroupManager: {},
    ExpoNotificationChannelManager: { setNotificationChannelAsync: async () => null },
    ExpoNotificationPermissionsModule: {
      getPermissionsAsync: async () => ({ granted: this.kept.isAllowed, canAskAgain: true }),
      requestPermissionsAsync: async () => {
        this.keep({ isAllowed: true })
        return { granted: true, canAskAgain: true }
      },
    },
    ExpoNotificationPresenter: { dismissAllNotificationsAsync: async () => this.keep({ shown: [] }) },
    ExpoNotificationScheduler: {},
    ExpoNotificationsEmitter: {
      getLastNotificationResponse: () => this.tapped && toResponse(this.tapped),
      clearLastNotificationResponse: () => {
        this.tapped = null
      },
    },
    ExpoNotificationsHandlerModule: {
      handleNotificationAsync: async (id: string, { shouldShowList }: Behaviour) => {
        const event = this.waiting.get(id)
        // Removed whatever the answer is, so a second answer for the same id lists nothing.
        this.waiting.delete(id)
        if (event && shouldShowList) this.show(event)
      },
    },
    ExpoPushTokenManager: {
      getDevicePushTokenAsync: async () => this.token,
      unregisterForNotificationsAsync: async () => this.keep({ tokens: this.kept.tokens + 1 }),
    },
    NotificationsServerRegistrationModule: {
      getRegistrationInfoAsync: async () => null,
      setRegistrationInfoAsync: async () => undefined,
    },
  }
}

/**
 * The app's own data travels as a JSON string beside title and body.
 */
const toNative = ({ id, title, body, deepLink, taskActivity }: NotificationEvent) => ({
  date: 0,
  request: {
    identifier: id,
    content: { title, body, dataString: JSON.stringify({ deepLink, taskActivity }) },
    trigger: { type: 'push' },
  },
})
const toResponse = (event: NotificationEvent) => ({
  actionIdentifier: 'expo.modules.notifications.actions.DEFAULT',
  notification: toNative(event),
})
