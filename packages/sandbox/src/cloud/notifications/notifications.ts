/*
 * Connects what computers report about their tasks with the delivery to the account's devices. A
 * notification is checked, given its texts and sent; a count report is stored first and sent on
 * only if it changed the badge number. Tokens, streams and the replay of missed events live in the
 * delivery, while the totals come from the task counts.
 */
import type { NotifyPayload } from 'tamber-shared/envelope'
import { NOTIFICATION_EVENTS_PATH } from 'tamber-shared/notifications'
import {
  NOTIFY_COLLAPSE_ID_MAX_LENGTH,
  NOTIFY_DEEP_LINK_MAX_LENGTH,
  NOTIFY_TITLE_MAX_LENGTH,
} from 'tamber-shared/protocol'
import type { Member } from '../../relay/relay-link.ts'
import type { Routes } from '../../server/router.ts'
import type { State } from '../../state.ts'
import type { Identity } from '../sign-in/identity.ts'
import { createNotificationDelivery } from './notification-delivery.ts'
import { isNotificationCategory, notificationTexts } from './notification-texts.ts'
import { createTaskCounts, type TaskCounts } from './task-counts.ts'

export interface Notifications {
  routes: Routes
  /** Resolves to the code of the refusal, or to null. */
  notify(sender: Member, notification: NotifyPayload): string | null
  /** A computer says how many of its tasks wait, run, or have ended unseen. */
  count(accountId: string, deviceId: string, counts: TaskCounts): void
  endSession(sessionId: string): void
}

/** What tasks have to tell their owner's phones. */
export function createNotifications(state: State, identity: Identity): Notifications {
  const counts = createTaskCounts(state)
  const delivery = createNotificationDelivery(state, identity, 'push_tokens')

  return {
    routes: {
      'PUT /api/device-link/push-token': delivery.register,
      'DELETE /api/device-link/push-token': delivery.unregister,
      'GET /api/device-link/task-activity': (request) => counts.snapshot(identity.caller(request).account.id),
      [`GET ${NOTIFICATION_EVENTS_PATH}`]: delivery.listen,
    },

    notify({ accountId, deviceId: senderId }, payload) {
      const { category, title, deepLink, collapseId, targetDeviceId } = payload
      const fits =
        isNotificationCategory(category) &&
        title.length <= NOTIFY_TITLE_MAX_LENGTH &&
        deepLink.length <= NOTIFY_DEEP_LINK_MAX_LENGTH &&
        collapseId.length <= NOTIFY_COLLAPSE_ID_MAX_LENGTH
      // Refused before anything is sent, so a bad notification neither uses up an id nor gets
      // replayed.
      if (!fits) return 'NOTIFICATION_DELIVERY_FAILED'
      const reached = delivery.send({
        accountId,
        // The sender is left out even when it is the named target, so naming itself reaches nobody
        // and is refused below.
        reaches: (deviceId) => deviceId !== senderId && (!targetDeviceId || deviceId === targetDeviceId),
        isKept: true,
        // Called once per receiver and again on each replay, so the texts fit the reader and the
        // counts are those of that moment.
        eventFor: (language, hasPreview) => ({
          ...{ collapseId, deepLink, ...notificationTexts(title, category, language, hasPreview) },
          taskActivity: counts.snapshot(accountId),
        }),
      })
      // Nobody who wants notifications is no failure; a named device that can't get this one is.
      return targetDeviceId && reached === 0 ? 'NOTIFICATION_DELIVERY_FAILED' : null
    },

    count(accountId, deviceId, reported) {
      if (!counts.report(accountId, deviceId, reported)) return
      // Read after the report is stored, so the new numbers are in it. One snapshot serves all
      // receivers, as nothing here depends on language or preview.
      const taskActivity = counts.snapshot(accountId)
      const eventFor = () => ({ collapseId: 'counts', deepLink: '', title: '', body: '', taskActivity })
      // Not kept for absent tabs, because any later event carries the current totals. With no
      // 'reaches' the reporting device hears it too.
      delivery.send({ accountId, isKept: false, eventFor })
    },
    endSession: delivery.endSession,
  }
}
