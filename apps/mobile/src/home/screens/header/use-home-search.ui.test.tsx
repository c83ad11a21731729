/*
 * Two ready computers that share the name Studio, each with one task in the same working
 * directory, must come out of the search hook as two projects told apart by a number. The store is
 * filled first, then the hook is drawn inside a device link provider and opened.
 */
import { act, renderHook } from '@testing-library/react'
import type { ReactNode } from 'react'
import { expect, test } from 'vitest'
import { type DeviceLink, DeviceLinkContext } from '@/device-link/provider/device-link-context'
import { createStore } from '@/lib/store'
import { remoteSessionStore as store } from '@/sessions/store/remote-session-store'
import { HomeViewSession } from '../../data/home-view-session'
import { useHomeSearch } from './use-home-search'

test('a search can be narrowed to the project of one of two computers with the same name', () => {
  const place = { status: 'active', createdAt: '', updatedAt: '', workingDir: '/work/app' } as const
  const ids = ['a', 'b']
  for (const id of ids) store.setDeviceSessions(id, 'Studio', [{ id: `task-${id}`, title: id, ...place }])
  store.setConversationSearchDeviceModels(
    ids.map((deviceId) => ({ deviceId, name: 'Studio', canOpen: true, state: 'ready' })),
  )
  // The link is cast because it carries just these two operations and an empty state; a hook that
  // called a further operation would throw here.
  const operations = { getConnectionState: () => ({ status: 'online' }), getPresenceAvailability: () => true }
  const link = { state: createStore({}), operations } as unknown as DeviceLink
  const wrapper = ({ children }: { children: ReactNode }) => (
    <DeviceLinkContext.Provider value={link}>{children}</DeviceLinkContext.Provider>
  )
  const session = new HomeViewSession()
  const { result } = renderHook(() => useHomeSearch(session, null), { wrapper })
  act(() => result.current.open())
  expect(result.current.projects.map(({ deviceName }) => deviceName)).toEqual(['Studio (1)', 'Studio (2)'])
})
