/*
 * Runs the device management hook against a scripted API and checks malformed lists, a rename
 * answered with an empty body, and a refused removal. Each test hands `openDevices` a map from
 * HTTP method to a function, and the hook under test reaches it through the auth context. Those
 * functions run anew at each request, so a later read can answer differently from the first.
 */
import { act, renderHook, waitFor } from '@testing-library/react'
import type { ReactNode } from 'react'
import { expect, test, vi } from 'vitest'
import { type AuthContext, AuthReactContext } from '@/auth/auth-context'
import { CodedError } from '@/lib/coded-error'
import { useDeviceManagement } from './use-device-management'

vi.mock('expo-router', () => ({ useIsFocused: () => true }))

const attic = { deviceId: 'attic', name: 'Attic', online: true, platform: 'linux', remoteControlEnabled: true }

async function openDevices(answers: Record<string, () => unknown>) {
  // A method without an entry resolves to undefined. An entry that throws becomes a rejected
  // promise, because the mock is async.
  const apiFetch = vi.fn(async (_path: string, { method = 'GET' }: { method?: string } = {}) => answers[method]?.())
  const auth = { initialized: true, apiFetch } as unknown as AuthContext
  const wrapper = ({ children }: { children: ReactNode }) => (
    <AuthReactContext.Provider value={auth}>{children}</AuthReactContext.Provider>
  )
  const { result } = renderHook(useDeviceManagement, { wrapper })
  await waitFor(() => expect(result.current.loading).toBe(false))
  return result
}

test('an odd device costs only itself, and a list that is none is a failed read', async () => {
  // Null and the numeric id are dropped, while the entry with a null name stays and gets an empty
  // one.
  const odd = await openDevices({ GET: () => ({ devices: [null, { deviceId: 7 }, { ...attic, name: null }] }) })
  expect(odd.current.devices.map(({ deviceId, name }) => [deviceId, name])).toEqual([['attic', '']])
  const none = await openDevices({ GET: () => ({}) })
  expect([none.current.devices, none.current.error]).toEqual([[], expect.any(String)])
})

test('a renamed computer has a name whatever the cloud answers', async () => {
  const manager = await openDevices({ GET: () => ({ devices: [attic] }), PATCH: () => ({}) })
  act(() => manager.current.openRename(manager.current.devices[0] as never))
  await act(() => manager.current.confirmRename(' Loft '))
  expect([manager.current.devices[0]?.name, manager.current.renameTarget]).toEqual(['Loft', null])
})

test('a removal that was refused says why, by what the list says then', async () => {
  let online = true
  const manager = await openDevices({
    GET: () => ({ devices: [{ ...attic, online }] }),
    DELETE: () => {
      throw new CodedError('ALREADY_EXISTS')
    },
  })
  const refusal = async () => {
    await act(async () => void expect(await manager.current.confirmDelete()).toBe(false))
    return manager.current.deleteError
  }
  act(() => manager.current.openDelete(manager.current.devices[0] as never))
  const whileOnline = await refusal()
  // The GET answer reads this variable when it is called, so the second refusal meets a list in
  // which the same computer is offline.
  online = false
  const whileAway = await refusal()
  expect(whileOnline).toBeTruthy()
  expect(whileAway).not.toBe(whileOnline)
  expect(manager.current.deleteTarget?.deviceId).toBe('attic')
})
