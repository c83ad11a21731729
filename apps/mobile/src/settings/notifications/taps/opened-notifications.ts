import { getMobileAuthOwner } from '@/auth/auth-owner'
import { mobileSkeinPushScope, mobileSkeinPushSelected } from '@/device-link/skein/skein-push'
import { createPersistedValue } from '@/lib/persisted-value'
import { asRecord, parseJson, readText } from '@/lib/read-record'
import { keyValueStore } from '@/platform/storage/key-value-store'
import { clearNotificationBadge } from '../badge/badge-queue'
import {
  notificationRecoveryRoute,
  parseNotificationDeepLink,
  parseNotificationResponseDeepLink,
} from './notification-deep-link'

/** For the life of the process: the system reports the same tap again and again. */
const taken = new Set<string>()
let waiting: { route: string; scope: string | null } | null = null
/** Who was signed in last, also before a restart: a tap of theirs is not for the next. */
const lastAccount = createPersistedValue<string>({
  storage: keyValueStore,
  key: 'zephyn.notifications.last-account',
  fallback: '',
  parse: (text) => text,
  serialize: (accountKey) => accountKey,
})

function take(key: string, deepLink: string, scope: string | null): boolean {
  if (taken.has(key)) return false
  taken.add(key)
  waiting = { route: notificationRecoveryRoute(deepLink, key), scope }
  return true
}

/** Remembers where a tap on a notification leads. False when there is nothing new in it. */
export function takeNotificationResponse(response: unknown): boolean {
  const deepLink = parseNotificationResponseDeepLink(response)
  if (!deepLink) return false
  const request = asRecord(asRecord(asRecord(response)?.notification)?.request)
  const identifier = readText(request?.identifier)
  const scope = readText(asRecord(asRecord(request?.content)?.data)?.skeinScope)
  return take(identifier ? `id:${identifier}` : `deepLink:${deepLink}`, deepLink, scope)
}

/** The same for what the second push channel reports, which is JSON text. */
export function takeAliyunNotification(text: string): boolean {
  const payload = asRecord(parseJson(text))
  const deepLink = parseNotificationDeepLink(payload)
  return deepLink !== null && take(`aliyun:${readText(payload?.collapseId) ?? deepLink}`, deepLink, null)
}

/** The route that the signed-in user is to see now, once; null while there is none, or while it has to wait. */
export async function claimNotificationRoute(): Promise<string | null> {
  const { accountKey } = getMobileAuthOwner()
  const before = await lastAccount.hydrate()
  if (!accountKey || getMobileAuthOwner().accountKey !== accountKey) return null
  if (before !== accountKey) {
    lastAccount.set(accountKey).catch(() => undefined)
    // After a switch, the system still shows what was for the one before.
    if (before !== '') clearNotificationBadge().catch(() => undefined)
  }
  const tapped = waiting
  if (!tapped) return null
  const isForeign = before !== '' && before !== accountKey
  const scope = mobileSkeinPushScope()
  if (!isForeign && tapped.scope && !scope && mobileSkeinPushSelected()) return null
  waiting = null
  return isForeign || (tapped.scope && tapped.scope !== scope) ? null : tapped.route
}
