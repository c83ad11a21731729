import type { AccountFeature } from '@/auth/account-features'
import { Listeners } from '@/lib/listeners'

const newSessions = new Listeners()
/** A session has begun or has got a new token. */
export const subscribeNewSession = (listener: () => void): (() => void) => newSessions.add(listener)

export const notificationsOfAccount: AccountFeature = {
  begin: async () => newSessions.emit(),
  // Home must not carry what only a sign-out needs.
  release: async ({ accessToken, realm }) => {
    const { unregisterPushTokenBestEffort } = await import('./push/push-registration')
    await unregisterPushTokenBestEffort(accessToken, realm)
  },
}
