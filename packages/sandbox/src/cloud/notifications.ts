import type { NotifyPayload } from 'tamber-shared/envelope'
import {
  NOTIFY_COLLAPSE_ID_MAX_LENGTH,
  NOTIFY_DEEP_LINK_MAX_LENGTH,
  NOTIFY_TITLE_MAX_LENGTH,
} from 'tamber-shared/protocol'
import type { Member } from '../relay/relay-link.ts'
import { type Routes, textField } from '../server/router.ts'
import type { State } from '../state.ts'
import type { Identity } from './identity.ts'

const CATEGORIES = ['session-done', 'session-error', 'session-needs-reply']
const MIGRATIONS = [
  `CREATE TABLE push_tokens (
     account_id TEXT NOT NULL, device_id TEXT NOT NULL, token TEXT NOT NULL, provider TEXT NOT NULL,
     PRIMARY KEY (account_id, device_id)) STRICT`,
]

export interface Notifications {
  routes: Routes
  /** Resolves to the code of the refusal, or to null. */
  notify(sender: Member, notification: NotifyPayload): string | null
}

/** No push service is reached from here: a notification ends in the sandbox's outbox, where people and tests see it. */
export function createNotifications(state: State, identity: Identity): Notifications {
  state.migrate('push-tokens', MIGRATIONS)
  return {
    routes: {
      'PUT /api/device-link/push-token': (request) => {
        const { account, deviceId } = identity.caller(request)
        const token = textField(request.body, 'token', 512)
        const provider = textField(request.body, 'provider', 32)
        state.run('INSERT OR REPLACE INTO push_tokens VALUES (?, ?, ?, ?)', account.id, deviceId, token, provider)
        return {}
      },
      'DELETE /api/device-link/push-token': (request) => {
        const { account, deviceId } = identity.caller(request)
        state.run('DELETE FROM push_tokens WHERE account_id = ? AND device_id = ?', account.id, deviceId)
        return {}
      },
    },

    notify(sender, { category, title, deepLink, collapseId, targetDeviceId }) {
      const fits =
        CATEGORIES.includes(category) &&
        title.length <= NOTIFY_TITLE_MAX_LENGTH &&
        deepLink.length <= NOTIFY_DEEP_LINK_MAX_LENGTH &&
        collapseId.length <= NOTIFY_COLLAPSE_ID_MAX_LENGTH
      const receivers = state
        .all<{ device_id: string }>('SELECT device_id FROM push_tokens WHERE account_id = ?', sender.accountId)
        .map((row) => row.device_id)
        .filter((deviceId) => deviceId !== sender.deviceId && (!targetDeviceId || deviceId === targetDeviceId))
      // Nobody who wants notifications is no failure; a named device that can't get this one is.
      if (!fits || (targetDeviceId && receivers.length === 0)) return 'NOTIFICATION_DELIVERY_FAILED'
      for (const deviceId of receivers) identity.outbox.send(deviceId, 'notification', `${title} (${deepLink})`)
      return null
    },
  }
}
