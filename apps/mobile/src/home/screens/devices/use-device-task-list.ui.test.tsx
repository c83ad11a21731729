/*
 * Fills the real session store and checks which tasks of one computer reach the page. The store is
 * shared by the module, so it is cleared after each test.
 */
import { act, renderHook } from '@testing-library/react'
import { afterEach, expect, test } from 'vitest'
import { remoteSessionStore as store } from '@/sessions/store/remote-session-store'
import { session } from '@/sessions/store/store-fixtures'
import { useDeviceTaskList } from './use-device-task-list'

afterEach(() => act(() => store.clear()))

test('a computer’s page has the tasks that home has of it: no helpers, and those from before it was set up again', () => {
  act(() => {
    store.setDeviceIdentity([{ deviceId: 'new', name: 'Studio' }])
    // The worker session must not show up, and `old` counts as the same computer under its earlier
    // id, as it shares the name Studio.
    store.setDeviceSessions('new', 'Studio', [session('a'), session('helper', { brumeRole: 'worker' })])
    store.setDeviceSessions('old', 'Studio', [session('b')])
    store.setDeviceSessions('other', 'Laptop', [session('c')])
  })
  const { result } = renderHook(() => useDeviceTaskList('new', 'active'))
  const tasks = result.current.entries.flatMap((entry) => (entry.kind === 'task' ? [entry.item.session.id] : []))
  // Sorting keeps the check independent of the order in which the entries are drawn.
  expect(tasks.sort()).toEqual(['a', 'b'])
  expect(result.current.overview.active).toBe(2)
})
