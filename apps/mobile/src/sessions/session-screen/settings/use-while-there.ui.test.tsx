import { act, renderHook } from '@testing-library/react'
import type { ReactNode } from 'react'
import { expect, test } from 'vitest'
import { type DeviceLink, DeviceLinkContext } from '@/device-link/provider/device-link-context'
import type { DeviceLinkState } from '@/device-link/provider/device-link-types'
import { createStore } from '@/lib/store'
import { useWhileThere } from './use-while-there'

test('an answer is waited for while its computer is there, whoever else leaves', async () => {
  const state = createStore({ lastPresenceSnapshot: null } as DeviceLinkState)
  const link: DeviceLink = { state, operations: {} as DeviceLink['operations'] }
  const wrapper = ({ children }: { children: ReactNode }) => (
    <DeviceLinkContext.Provider value={link}>{children}</DeviceLinkContext.Provider>
  )
  const leaves = (deviceId: string) =>
    act(() => state.set((now) => ({ ...now, lastPresenceSnapshot: { deviceId, online: false } })))
  const whileThere = renderHook(() => useWhileThere('desk'), { wrapper }).result.current

  let say: (word: string) => void = () => undefined
  const answer = new Promise<string>((resolve) => {
    say = resolve
  })
  const answered = whileThere(answer)
  leaves('attic')
  say('done')
  await expect(answered).resolves.toBe('done')

  const unanswered = whileThere(new Promise(() => undefined))
  leaves('desk')
  await expect(unanswered).rejects.toMatchObject({ code: 'DEVICE_OFFLINE' })
})
