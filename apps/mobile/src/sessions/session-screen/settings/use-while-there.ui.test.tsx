/*
 * Checks that a pending question survives another computer's departure but is rejected and aborted
 * when its own computer goes offline. A hand-made link supplies the presence snapshots and an
 * invoke that records each signal and never settles, so the rejection can only come from the
 * departure.
 */
import { act, renderHook } from '@testing-library/react'
import type { ReactNode } from 'react'
import { expect, test } from 'vitest'
import { type DeviceLink, DeviceLinkContext } from '@/device-link/provider/device-link-context'
import type { DeviceInvoke, DeviceLinkState } from '@/device-link/provider/device-link-types'
import { createStore } from '@/lib/store'
import { useWhileThere } from './use-while-there'

test('an answer is waited for while its computer is there, whoever else leaves', async () => {
  const state = createStore({ lastPresenceSnapshot: null } as DeviceLinkState)
  const signals: (AbortSignal | undefined)[] = []
  const invoke: DeviceInvoke = (_deviceId, _channel, _args, options) => {
    signals.push(options?.signal)
    return new Promise(() => undefined)
  }
  const link: DeviceLink = { state, operations: { invoke } as DeviceLink['operations'] }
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
  const answered = whileThere(() => answer)
  // Another computer's departure must leave the wait for 'desk' untouched, so the answer given
  // afterwards still arrives.
  leaves('attic')
  say('done')
  await expect(answered).resolves.toBe('done')

  const unanswered = whileThere((host) => host.setModel('task', 'opus'))
  leaves('desk')
  await expect(unanswered).rejects.toMatchObject({ code: 'DEVICE_OFFLINE' })
  // One entry, not two: the first question returned its promise without using the host, so
  // setModel alone reached invoke.
  expect(
    signals.map((signal) => signal?.aborted),
    'it is not done later',
  ).toEqual([true])
})
