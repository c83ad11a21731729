/*
 * Checks that a presence listener hears both of two changes that fall between two drawings.
 */
import { act, renderHook } from '@testing-library/react'
import type { ReactNode } from 'react'
import { expect, test } from 'vitest'
import { createStore } from '@/lib/store'
import { type DeviceLink, DeviceLinkContext, usePresenceListener } from './device-link-context'
import type { DeviceLinkState } from './device-link-types'

test('two computers that leave in the same moment are both heard of', () => {
  const state = createStore({ lastPresenceSnapshot: null } as DeviceLinkState)
  const link: DeviceLink = { state, operations: {} as DeviceLink['operations'] }
  const wrapper = ({ children }: { children: ReactNode }) => (
    <DeviceLinkContext.Provider value={link}>{children}</DeviceLinkContext.Provider>
  )
  const heard: string[] = []
  renderHook(() => usePresenceListener(({ deviceId }) => heard.push(deviceId)), { wrapper })
  act(() => {
    // Both writes happen within one `act`, and the second replaces the first in the store. A hook
    // that compared values only while drawing would find just 'attic'; 'desk' is heard because the
    // listener subscribes to the store itself.
    for (const deviceId of ['desk', 'attic']) {
      state.set((now) => ({ ...now, lastPresenceSnapshot: { deviceId, online: false } }))
    }
  })
  expect(heard).toEqual(['desk', 'attic'])
})
