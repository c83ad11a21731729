/*
 * Takes the tap hook through a switch of account from ada to grace on the test phone. The stored
 * last account tells when a claim has noted its user, so the test waits for it at both sign-ins
 * before it looks at the badge and taps.
 */
import { renderHook } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { type AuthContext, AuthReactContext } from '@/auth/auth-context'
import { setMobileAuthOwner } from '@/auth/auth-owner'
import { testPhone } from '@/platform/notifications/notifications.node'
import { keyValueStore } from '@/platform/storage/key-value-store'
import { pushRoute } from '@/ui/navigation/guarded-push'
import { useNotificationTaps } from './use-notification-taps'

vi.mock('@/ui/navigation/guarded-push', () => ({ pushRoute: vi.fn() }))

const LAST_ACCOUNT = 'zephyn.notifications.last-account'

test('after a switch of account, its own notifications lead to their tasks, and those of the last one are gone', async () => {
  const auth = { accountGeneration: 1, initialized: true, isAuthenticated: true }
  const signIn = (name: string) => {
    // The hook's effect depends on the generation while the claim reads the owner, so a switch
    // must change both.
    setMobileAuthOwner(name, 'cn')
    auth.accountGeneration += 1
  }
  signIn('ada')
  const { rerender } = renderHook(useNotificationTaps, {
    wrapper: ({ children }) => <AuthReactContext value={{ ...auth } as AuthContext}>{children}</AuthReactContext>,
  })
  // Were ada not stored yet, grace would count as the first user and the badge would stay at 3.
  await expect.poll(() => keyValueStore.getItem(LAST_ACCOUNT)).toContain('ada')
  testPhone.badge = 3
  signIn('grace')
  rerender()
  await expect.poll(() => keyValueStore.getItem(LAST_ACCOUNT)).toContain('grace')
  await expect.poll(() => testPhone.badge).toBe(0)
  const request = { identifier: 'n', content: { data: { deepLink: '/sessions/s' } }, trigger: null }
  testPhone.tap({ notification: { request } })
  // The question mark belongs to the notificationResponse parameter that is added to the route.
  await expect.poll(() => vi.mocked(pushRoute).mock.calls[0]?.[0]).toContain('/sessions/s?')
})
