/*
 * Stores the push tokens of an account's devices and hands them news about tasks, through the
 * outbox for registered tokens and through open streams for listening tabs. Both a notification
 * and a change in the task counts pass through one send function, which gives the news an id and
 * builds a separate event for each receiver in its language. Notifications also stay in memory for
 * a few minutes, so that a stream opened again can pick up after the last id it saw.
 */
import type { NotifyPayload } from 'tamber-shared/envelope'
import { NOTIFICATION_EVENTS_PATH, type NotificationEvent } from 'tamber-shared/notifications'
import {
  NOTIFY_COLLAPSE_ID_MAX_LENGTH,
  NOTIFY_DEEP_LINK_MAX_LENGTH,
  NOTIFY_TITLE_MAX_LENGTH,
} from 'tamber-shared/protocol'
import type { Member } from '../relay/relay-link.ts'
import { type RequestContext, type Routes, textField } from '../server/router.ts'
import type { State } from '../state.ts'
import type { Identity } from './identity.ts'
import { createNotificationStreams } from './notification-streams.ts'
import { isNotificationCategory, notificationTexts } from './notification-texts.ts'
import { createTaskCounts, type TaskCounts } from './task-counts.ts'

/**
 * The steps run in order, and together they fix the column order that the INSERT in register
 * relies on, since it names no columns. The defaults give rows from the first step a language and
 * a preview setting.
 */
const MIGRATIONS = [
  `CREATE TABLE push_tokens (
     account_id TEXT NOT NULL, device_id TEXT NOT NULL, token TEXT NOT NULL, provider TEXT NOT NULL,
     PRIMARY KEY (account_id, device_id)) STRICT`,
  `ALTER TABLE push_tokens ADD COLUMN language TEXT NOT NULL DEFAULT 'en';
   ALTER TABLE push_tokens ADD COLUMN preview INTEGER NOT NULL DEFAULT 1`,
]
/** A tab that was away hears what it missed, but no old stories. */
const MISSED_MS = 5 * 60_000

interface TokenRow {
  device_id: string
  token: string
  language: string
  /**
   * 1 or 0, as the table is STRICT and SQLite has no boolean column type.
   */
  preview: number
}
interface News {
  id: string
  accountId: string
  at: number
  /** Null when only the counts are new. */
  payload: NotifyPayload | null
}

export interface Notifications {
  routes: Routes
  /** Resolves to the code of the refusal, or to null. */
  notify(sender: Member, notification: NotifyPayload): string | null
  /** A computer says how many of its tasks wait, run, or have ended unseen. */
  count(accountId: string, deviceId: string, counts: TaskCounts): void
  endSession(sessionId: string): void
}

/** No push service is reached from here: what it would deliver ends in the sandbox's outbox, for people and tests. */
export function createNotifications(state: State, identity: Identity): Notifications {
  state.migrate('push-tokens', MIGRATIONS)
  const counts = createTaskCounts(state)
  const streams = createNotificationStreams()
  let recent: News[] = []
  let number = 0

  // Built anew for each receiver, because language and preview differ. The task counts are read at
  // this moment, so a missed event that is replayed later carries the counts of then, not those
  // from when the news arose.
  const eventOf = ({ id, accountId, payload }: News, language: string, hasPreview: boolean): NotificationEvent => ({
    id,
    collapseId: payload?.collapseId ?? 'counts',
    deepLink: payload?.deepLink ?? '',
    ...(payload ? notificationTexts(payload.title, payload.category, language, hasPreview) : { title: '', body: '' }),
    taskActivity: counts.snapshot(accountId),
  })
  const tokensOf = (accountId: string) =>
    state.all<TokenRow>('SELECT device_id, token, language, preview FROM push_tokens WHERE account_id = ?', accountId)

  function send(accountId: string, payload: NotifyPayload | null, reaches: (deviceId: string) => boolean): number {
    const now = identity.clock.now()
    // Separates news of the same millisecond. The padding keeps text order equal to number order:
    // 000000009 sorts before 000000010, while a bare 9 would sort after 10.
    number += 1
    // In the order of their texts, also after a restart.
    const news = { id: `${now}-${String(number).padStart(9, '0')}`, accountId, at: now, payload }
    // Count-only news is not kept, as a later event brings the current counts anyway. Old entries
    // leave only when a notification is sent, which is why opening a stream checks the age again.
    if (payload) recent = [...recent.filter(({ at }) => at > now - MISSED_MS), news]
    const receivers = tokensOf(accountId).filter((row) => reaches(row.device_id))
    for (const { device_id, token, language, preview } of receivers)
      identity.outbox.push(device_id, token, eventOf(news, language, preview === 1))
    // Chosen before sending, so that the number returned and the streams written to agree. A
    // device with both a token and an open stream gets the event both ways and counts twice;
    // notify only asks whether the sum is zero.
    const listeners = streams.owners().filter((owner) => owner.accountId === accountId && reaches(owner.deviceId))
    streams.send(
      (owner) => listeners.includes(owner),
      ({ language, preview }) => eventOf(news, language, preview),
    )
    return receivers.length + listeners.length
  }

  const register = (request: RequestContext) => {
    const { account, deviceId } = identity.caller(request)
    const token = textField(request.body, 'token', 512)
    const provider = textField(request.body, 'provider', 32)
    // Keeps the first tag only: 'de-DE,de;q=0.9' becomes 'de-DE'.
    const language = String(request.headers['accept-language'] ?? 'en').split(/[,;]/)[0] ?? 'en'
    // Only an explicit false turns the preview off; a missing field counts as yes, like the
    // column's default.
    const preview = Number(request.body.preview !== false)
    const row = [account.id, deviceId, token, provider, language, preview]
    // The key is account and device, so a new token replaces the device's old one instead of
    // adding a row.
    state.run('INSERT OR REPLACE INTO push_tokens VALUES (?, ?, ?, ?, ?, ?)', ...row)
    return {}
  }

  return {
    routes: {
      'PUT /api/device-link/push-token': register,
      'DELETE /api/device-link/push-token': (request) => {
        const { account, deviceId } = identity.caller(request)
        state.run('DELETE FROM push_tokens WHERE account_id = ? AND device_id = ?', account.id, deviceId)
        return {}
      },
      // The chat service has nothing to tell yet.
      'PUT /v1/push-token': (request) => void identity.caller(request),
      'DELETE /v1/push-token': (request) => void identity.caller(request),
      'GET /api/device-link/task-activity': (request) => counts.snapshot(identity.caller(request).account.id),
      [`GET ${NOTIFICATION_EVENTS_PATH}`]: (request) => {
        const { account, deviceId, session } = identity.caller(request)
        const { searchParams } = request.url
        const language = searchParams.get('language') ?? 'en'
        const preview = searchParams.get('preview') !== '0'
        const after = searchParams.get('after')
        const since = identity.clock.now() - MISSED_MS
        // Ids are compared as text, which works because they start with the time and end in a
        // padded number. Without an 'after' parameter nothing is replayed, so a fresh tab starts
        // empty.
        const missed = recent.filter(
          (news) => news.accountId === account.id && news.at > since && after !== null && news.id > after,
        )
        return streams.open(
          { accountId: account.id, deviceId, sessionId: session.id, language, preview },
          missed.map((news) => eventOf(news, language, preview)),
        )
      },
    },

    notify(sender, payload) {
      const { category, title, deepLink, collapseId, targetDeviceId } = payload
      const fits =
        isNotificationCategory(category) &&
        title.length <= NOTIFY_TITLE_MAX_LENGTH &&
        deepLink.length <= NOTIFY_DEEP_LINK_MAX_LENGTH &&
        collapseId.length <= NOTIFY_COLLAPSE_ID_MAX_LENGTH
      if (!fits) return 'NOTIFICATION_DELIVERY_FAILED'
      // The sending device never hears its own notification, even if it names itself as the
      // target; that case ends as a failed delivery below.
      const reaches = (deviceId: string) =>
        deviceId !== sender.deviceId && (!targetDeviceId || deviceId === targetDeviceId)
      const reached = send(sender.accountId, payload, reaches)
      // Nobody who wants notifications is no failure; a named device that can't get this one is.
      return targetDeviceId && reached === 0 ? 'NOTIFICATION_DELIVERY_FAILED' : null
    },

    count(accountId, deviceId, reported) {
      // Goes to every device of the account, the reporting one included, but only if the report
      // returned true.
      if (counts.report(accountId, deviceId, reported)) send(accountId, null, () => true)
    },
    // Closes the streams of that session only; push tokens belong to account and device and stay.
    endSession: (ended) => streams.end(({ sessionId }) => sessionId === ended),
  }
}
