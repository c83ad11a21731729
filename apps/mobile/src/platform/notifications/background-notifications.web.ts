import {
  CHAT_NOTIFICATION_EVENTS_PATH,
  NOTIFICATION_EVENTS_PATH,
  type NotificationEvent,
} from 'tamber-shared/notifications'
import { asRecord, parseJson, readText } from 'tamber-shared/read-record'
import { keyValueStore } from '../storage/key-value-store.web'
import type { BackgroundNotificationSettings, BackgroundNotifications } from './background-notifications-types'
import { browserNotifications } from './browser-notifications.web'
import { followEventLines } from './event-lines.web'

const LAST_SEEN = 'zephyn.notifications.last-seen.'

/** A token that is refused again and again is not asked for more often. */
const REFUSED_PAUSE_MS = 30_000

let listening: AbortController | null = null
const tokenRefused = new Set<() => void>()

function readEvent(line: string): NotificationEvent | null {
  const event = asRecord(parseJson(line))
  const [id, collapseId, title, body, deepLink] = ['id', 'collapseId', 'title', 'body', 'deepLink'].map((name) =>
    readText(event?.[name]),
  )
  if (!id || !collapseId || title == null || body == null || deepLink == null) return null
  const taskActivity = asRecord(event?.taskActivity)
  return { id, collapseId, title, body, deepLink, ...(taskActivity && { taskActivity }) }
}

/** One of the services that tell what is new. */
interface Source {
  url: string
  lastSeenKey: string
}

function sourcesOf({ taskBase, chatBase, user }: BackgroundNotificationSettings): Source[] {
  const tasks = { url: `${taskBase}${NOTIFICATION_EVENTS_PATH}`, lastSeenKey: `${LAST_SEEN}${user}` }
  const groups = { url: `${chatBase}/v1${CHAT_NOTIFICATION_EVENTS_PATH}`, lastSeenKey: `${LAST_SEEN}chat.${user}` }
  return [...(taskBase ? [tasks] : []), ...(chatBase ? [groups] : [])]
}

async function listen(
  { url, lastSeenKey }: Source,
  { token, language, preview }: BackgroundNotificationSettings,
  signal: AbortSignal,
): Promise<void> {
  const outcome = await followEventLines(
    {
      async open(signal) {
        const after = await keyValueStore.getItem(lastSeenKey)
        const query = new URLSearchParams({ language, preview: preview ? '1' : '0', ...(after && { after }) })
        return fetch(`${url}?${query}`, {
          headers: { Authorization: `Bearer ${token}` },
          credentials: 'omit',
          signal,
        })
      },
      async take(line) {
        const event = readEvent(line)
        if (!event) return
        await keyValueStore.setItem(lastSeenKey, event.id)
        await browserNotifications.show(event).catch(() => undefined)
      },
    },
    signal,
  )
  if (outcome !== 'refused') return
  // A tab in the background may ask for nothing else that would bring a new one.
  setTimeout(() => {
    if (!signal.aborted) for (const tell of tokenRefused) tell()
  }, REFUSED_PAUSE_MS)
}

/** Listens to the cloud while a tab is open. Of several tabs one does, and the next takes over when it closes. */
const browserService: BackgroundNotifications = {
  isPaused: async () => false,
  async stop() {
    listening?.abort()
    listening = null
  },
  async resume() {},
  async setIdentity() {},
  subscribeTokenRefused(listener) {
    tokenRefused.add(listener)
    return () => void tokenRefused.delete(listener)
  },
  async configureNotifications(settings) {
    listening?.abort()
    const current = new AbortController()
    listening = current
    const { signal } = current
    const listenToAll = () => Promise.all(sourcesOf(settings).map((source) => listen(source, settings, signal)))
    void navigator.locks.request('zephyn.notifications', { signal }, listenToAll).catch(() => undefined)
  },
}

export const backgroundNotifications: BackgroundNotifications | null =
  'serviceWorker' in navigator && 'locks' in navigator ? browserService : null
