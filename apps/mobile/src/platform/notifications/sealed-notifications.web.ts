/*
 * Listens in the browser for sealed notifications, opens them and hands them to the service
 * worker's display. A scope begins with a ticket, and configuring with that ticket starts a
 * listener that waits for a lock shared by all tabs, then follows the event lines. The ticket, the
 * current AbortController and the nonces already shown are module state of this tab.
 */
import { sleep, systemClock } from 'tamber-shared/clock'
import { SEALED_EVENTS_PATH } from 'tamber-shared/notifications'
import { type NotificationDelivery, openSkeinNotification } from 'tamber-shared/skein/notifications'
import { keyValueStore } from '../storage/key-value-store.web'
import { browserNotifications } from './browser-notifications.web'
import { followEventLines } from './event-lines.web'
import type { SealedNotifications } from './sealed-notifications-types'

const TOKEN_KEY = 'zephyn.notifications.sealed-token'
const MAX_REMEMBERED = 200

interface Configuration extends NotificationDelivery {
  scope: string
  preview: boolean
  /** Where sealed notifications wait for this browser. */
  service: string
  /** By category; "hidden" says only that there is something. */
  texts: Readonly<Record<string, string>>
}

let ticket = 0
let listening: AbortController | null = null
/** A service may repeat what it passes on. */
const shown = new Set<string>()

async function show(configuration: Configuration, ciphertext: string): Promise<void> {
  const opened = openSkeinNotification(configuration, ciphertext)
  // What can't be opened is dropped without a word, as is a nonce seen before.
  if (!opened || shown.has(opened.nonce)) return
  // Emptied as a whole at 200, so the set never grows beyond that.
  if (shown.size >= MAX_REMEMBERED) shown.clear()
  // Noted before the await below, so a repeat that arrives meanwhile is not shown too.
  shown.add(opened.nonce)
  const { nonce: id, title, category, collapseId, deepLink, body } = opened
  const { preview, scope: skeinScope, texts } = configuration
  const words = preview
    ? { title, body: body || (texts[category] ?? '') }
    : { title: 'Zephyn', body: texts.hidden ?? '' }
  await browserNotifications.show({ id, collapseId, deepLink, skeinScope, ...words })
}

async function getListeningToken(): Promise<string> {
  const known = await keyValueStore.getItem(TOKEN_KEY)
  // Kept in the store, so that a reloaded page listens under the same token.
  if (known) return known
  const token = `${crypto.randomUUID()}${crypto.randomUUID()}`
  await keyValueStore.setItem(TOKEN_KEY, token)
  return token
}

/** An open tab opens them itself. Of several tabs one listens, and the next takes over when it closes. */
const browserService: SealedNotifications = {
  getListeningToken,
  beginNotificationScope() {
    listening?.abort()
    listening = null
    // Counting up makes every earlier ticket stale at once.
    return String(++ticket)
  },
  async configureNotifications(given, text) {
    if (given !== String(ticket)) return
    const configuration = JSON.parse(text) as Configuration
    listening?.abort()
    const current = new AbortController()
    listening = current
    const { signal } = current
    // A new scope may begin during this await. It aborts `signal`, and the lock request below then
    // rejects instead of listening for the old scope.
    const headers = { Authorization: `Bearer ${await getListeningToken()}` }
    const lines = {
      open: (signal: AbortSignal) =>
        fetch(configuration.service + SEALED_EVENTS_PATH, { headers, credentials: 'omit', signal }),
      // Empty lines carry nothing to show. A line that fails is swallowed, since a rejection here
      // would end the connection.
      take: (line: string) => (line ? show(configuration, line).catch(() => undefined) : Promise.resolve()),
    }
    const listen = async () => {
      // Until the service knows the token, it refuses it.
      while ((await followEventLines(lines, signal)) === 'refused' && !signal.aborted)
        await sleep(1_000, systemClock, signal)
    }
    // Not awaited, as the lock may be held by another tab for long. The signal withdraws a request
    // that still waits; once the lock is held, the same signal ends `listen`, which frees it.
    void navigator.locks.request('zephyn.sealed-notifications', { signal }, listen).catch(() => undefined)
  },
}

export const sealedNotifications: SealedNotifications | null =
  'serviceWorker' in navigator && 'locks' in navigator ? browserService : null
