/*
 * Checks that `useSessionMeta` goes back when restoring fails because the session is gone, and
 * stays when it succeeds. It uses the real session store with a stubbed `invoke` and router.
 */
import { act, renderHook } from '@testing-library/react'
import type { ReactNode } from 'react'
import { expect, test, vi } from 'vitest'
import { DeviceLinkContext } from '@/device-link/provider/device-link-context'
import { remoteSessionStore } from '../../store/remote-session-store'
import { SessionScreenContext } from '../session-screen-context'
import { useSessionMeta } from './use-session-meta'

const router = { canGoBack: () => true, back: vi.fn(), replace: vi.fn() }
// Vitest hoists this call above the imports. `router` is safe to use because it is read inside
// `useRouter`, when the hook renders. `isFocused` returns true, as the hook goes back only from a
// focused screen.
vi.mock('expo-router', () => ({
  useRouter: () => router,
  useNavigation: () => ({ isFocused: () => true }),
}))

const now = '2026-03-01T10:00:00.000Z'

test('a task that cannot be restored because it is gone is left, one that can be is not', async () => {
  const session = { id: 's', title: 'Beds', status: 'archived', updatedAt: now, createdAt: now }
  const invoke = vi.fn(async (): Promise<unknown> => ({ status: 'active', updatedAt: now }))
  const wrapper = ({ children }: { children: ReactNode }) => (
    <DeviceLinkContext.Provider value={{ operations: { invoke } } as never}>
      <SessionScreenContext value={{ place: { deviceId: 'desk', sessionId: 's', deviceName: '' }, session } as never}>
        {children}
      </SessionScreenContext>
    </DeviceLinkContext.Provider>
  )
  // Puts the archived session into the store again before each run, so the second restore does not
  // start from what the first one left behind.
  const restore = async () => {
    remoteSessionStore.upsertDeviceSession('desk', 'Desk', session as never)
    const { result } = renderHook(useSessionMeta, { wrapper })
    await act(() => result.current({ status: 'active' }))
  }
  await restore()
  expect(router.back).not.toHaveBeenCalled()
  // From here `invoke` rejects. The count of one below covers both runs, so it also proves that
  // the first added none.
  invoke.mockRejectedValue(new Error('[NOT_FOUND] no such session'))
  await restore()
  expect(router.back).toHaveBeenCalledTimes(1)
})
