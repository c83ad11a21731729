import type { NotificationEvent } from 'tamber-shared/notifications'
import type { ForegroundPresentation } from './notifications-types'

export interface BrowserNotification extends NotificationEvent {
  /** Of a sealed one: for whom it was. */
  skeinScope?: string
}
type Rule = (notification: BrowserNotification) => Promise<ForegroundPresentation>

const WORKER = '/service-worker.js'
/** The other tabs say within this time whether the user looks at what the notification tells of. */
const OTHER_TABS_MS = 150

const received = new Set<(notification: BrowserNotification) => void>()
let rule: Rule = async () => 'loud'

/** Each tab that the user sees judges what another one is about to show. */
const tabs = new BroadcastChannel('zephyn.notifications')
const verdicts = new Map<string, (presentation: ForegroundPresentation) => void>()
tabs.onmessage = async ({ data }: MessageEvent<{ asked?: BrowserNotification; id?: string; verdict?: never }>) => {
  if (data.asked && document.visibilityState === 'visible')
    tabs.postMessage({ id: data.asked.id, verdict: await rule(data.asked) })
  else if (data.id && data.verdict) verdicts.get(data.id)?.(data.verdict)
}

/** How the other tabs that are seen want it shown; null when the user sees none. */
async function askVisibleTabs(notification: BrowserNotification): Promise<ForegroundPresentation | null> {
  const answer = new Promise<ForegroundPresentation | null>((resolve) => {
    verdicts.set(notification.id, resolve)
    setTimeout(() => resolve(null), OTHER_TABS_MS)
  })
  tabs.postMessage({ asked: notification })
  const verdict = await answer
  verdicts.delete(notification.id)
  return verdict
}

export const browserNotifications = {
  setRule(next: Rule): void {
    rule = next
  },
  subscribeReceived(listener: (notification: BrowserNotification) => void): () => void {
    received.add(listener)
    return () => void received.delete(listener)
  },
  /** The user clicked one, and this tab is the one that answers. */
  subscribeOpened(listener: (notification: BrowserNotification) => void): () => void {
    const hear = ({ data }: MessageEvent<{ opened?: BrowserNotification }>) => {
      if (data?.opened) listener(data.opened)
    }
    navigator.serviceWorker.addEventListener('message', hear)
    return () => navigator.serviceWorker.removeEventListener('message', hear)
  },

  async show(notification: BrowserNotification): Promise<void> {
    for (const listener of received) listener(notification)
    if (!notification.deepLink || Notification.permission !== 'granted') return
    // Also while nobody looks: a click may open a tab at the address, which therefore must be one of a task.
    const own = await rule(notification)
    if (own === 'hidden') return
    const presentation = document.visibilityState === 'visible' ? own : await askVisibleTabs(notification)
    if (presentation === 'hidden') return
    await navigator.serviceWorker.register(WORKER)
    const registration = await navigator.serviceWorker.ready
    await registration.showNotification(notification.title, {
      body: notification.body,
      data: notification,
      icon: '/favicon.ico',
      silent: presentation === 'silent',
      tag: notification.collapseId,
    })
  },
  async dismissAll(): Promise<void> {
    const registration = await navigator.serviceWorker?.getRegistration(WORKER)
    for (const shown of (await registration?.getNotifications()) ?? []) shown.close()
  },
}
