/*
 * Checks the hook that begins a task from the new-session form, driven through beginEmpty alone.
 * Navigation, the device link and the creation of the session are mocked, so a run depends only on
 * the choices built by openForm and on the shared focus flag. One test follows where the user is
 * taken, the other which notice is set.
 */
import { act, renderHook } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { useBeginTask } from './use-begin-task'

/**
 * Hoisted because vi.mock factories run before the module's own constants exist. The hook reads
 * isFocused while rendering, so a changed flag takes effect only after rerender.
 */
const screen = vi.hoisted(() => ({ isFocused: true, router: { replace: vi.fn() } }))
vi.mock('expo-router', () => ({ useIsFocused: () => screen.isFocused, useRouter: () => screen.router }))
vi.mock('@/device-link/provider/device-link-context', () => ({
  useLatestDeviceLink: () => () => ({ status: 'online', getPresenceAvailability: () => true }),
}))
vi.mock('../creation/session-creations', () => ({ createEmptySession: async () => 'made' }))

const settings = { workspaceKind: 'dialogue', workingDir: '', agentKind: 'pi', model: 'opus', agentDeviceId: 'attic' }
/**
 * Fields given here override the settings, so { model: '' } yields a form without a model.
 */
function openForm(draft: object = {}) {
  const choices = {
    device: { deviceId: 'desk', name: 'Desk' },
    draft: { ...settings, ...draft },
    known: { catalogue: 'loading', providers: [] },
    agentError: 'Update the app on this computer',
    isSettled: true,
    settleComputer: () => undefined,
  }
  const setNotice = vi.fn()
  const options = { choices, worktree: {}, setNotice } as unknown as Parameters<typeof useBeginTask>[0]
  return { ...renderHook(() => useBeginTask(options)), setNotice }
}

test('whoever goes elsewhere while a task is made stays there, and finds it on coming back', async () => {
  const { result, rerender } = openForm()
  screen.isFocused = false
  rerender()
  await act(() => result.current.beginEmpty())
  expect(screen.router.replace).not.toHaveBeenCalled()
  screen.isFocused = true
  rerender()
  expect(screen.router.replace).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ params: expect.objectContaining({ sessionId: 'made' }) }),
  )
})

test('without a model, the computer’s own reason is told', async () => {
  const { result, setNotice } = openForm({ model: '' })
  await act(() => result.current.beginEmpty())
  expect(setNotice).toHaveBeenLastCalledWith('Update the app on this computer')
})
