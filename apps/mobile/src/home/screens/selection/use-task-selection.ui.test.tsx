/*
 * Runs the real selection hook against the real store, with the confirm dialog and the device link
 * replaced. It checks the number in the archive question and what remains after a refusal.
 */
import { act, renderHook } from '@testing-library/react'
import type { ReactNode } from 'react'
import { expect, test, vi } from 'vitest'
import { DeviceLinkContext } from '@/device-link/provider/device-link-context'
import { remoteSessionStore as store } from '@/sessions/store/remote-session-store'
import { useTaskSelection } from './use-task-selection'

/**
 * vi.mock is moved above the imports, so the function it uses has to be created by vi.hoisted. It
 * answers false, as if the user had cancelled.
 */
const asked = vi.hoisted(() => vi.fn(async (_: { message: string }) => false))
vi.mock('@/ui/sheets/confirm', () => ({ showConfirm: asked }))

const now = '2026-03-01T10:00:00.000Z'
const task = (id: string) => ({
  ...{ id, title: id, status: 'active', source: 'scheduler', updatedAt: now, createdAt: now },
})

test('who archives several tasks is told of the automations that go on in them', async () => {
  store.setDeviceSessions('desk', 'Desk', [task('a')] as never)
  store.setDeviceSessions('shed', 'Shed', [task('b'), task('c')] as never)
  // Three schedules, two of them bound to b. The expected number is 2, since tasks are counted and
  // not schedules: a and b.
  const bound: Record<string, string[]> = { desk: ['a'], shed: ['b', 'b'] }
  const invoke = async (deviceId: string) =>
    bound[deviceId]?.map((targetSessionId, at) => ({ id: `${at}`, name: '', status: 'active', targetSessionId }))
  const wrapper = ({ children }: { children: ReactNode }) => (
    <DeviceLinkContext.Provider value={{ operations: { invoke } } as never}>{children}</DeviceLinkContext.Provider>
  )
  const patchSession = vi.fn()
  const visibleIds = ['a', 'b', 'c']
  const { result } = renderHook(() => useTaskSelection({ visibleIds, patchSession }), { wrapper })
  for (const id of visibleIds) act(() => result.current.toggle({ session: { id } } as never))
  await act(() => result.current.run('archive'))
  expect(asked.mock.lastCall?.[0].message).toMatch(/go on: 2\.$/)
  // After the refusal nothing is pending, all three tasks are still chosen and no patch was
  // written.
  expect([result.current.pending, result.current.chosen, patchSession.mock.calls]).toEqual([null, visibleIds, []])
})
