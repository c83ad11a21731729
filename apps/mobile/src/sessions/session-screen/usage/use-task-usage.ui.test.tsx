/*
 * Checks which computer useTaskUsage names as the Codex host for different accounts behind a task.
 * Hosts are plain objects that carry only their device id, so the result can be compared by value.
 */
import { renderHook } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { SessionScreenContext } from '../session-screen-context'
import { useTaskUsage } from './use-task-usage'

/**
 * Mock factories are moved above the imports, so a helper they use must be hoisted with them.
 */
const hostOf = vi.hoisted(() => (deviceId: string) => ({ deviceId }))
vi.mock('@/device-link/provider/use-host-transport', () => ({ useMobileTamberTransport: hostOf }))
vi.mock('@/models/providers/use-device-providers', () => ({
  useDeviceProviders: () => ({
    providers: [
      { id: 'second', name: 'ChatGPT (2)', auth: { method: 'oauth', native: 'codex' }, agents: ['codex'] },
      { id: 'own-key', name: 'Greenhouse models', auth: { method: 'apiKey' }, agents: ['codex'] },
    ],
  }),
}))

// The last column is the device expected as host; undefined stands for none and is compared as
// null.
test.each([
  ['the first account of its computer', { providerId: 'openai' }, 'desk'],
  ['another account of its computer', { providerId: 'second' }, 'desk'],
  ['an account of the computer on which the agent runs', { providerId: 'openai', agentDeviceId: 'mini' }, 'mini'],
  ['a key that is paid by use', { providerId: 'own-key' }, undefined],
])('resets are those of the subscription behind the task: %s', (_, fields, deviceId) => {
  const session = { id: 's', agentKind: 'codex', model: 'gpt', ...fields } as never
  const screen = { place: { sessionId: 's', deviceId: 'desk' }, transport: hostOf('desk'), session }
  // Passing false for isShown leaves both usage hooks disabled, so the fake hosts need no reading
  // methods.
  const { result } = renderHook(() => useTaskUsage(session, false), {
    wrapper: ({ children }) => <SessionScreenContext value={screen as never}>{children}</SessionScreenContext>,
  })
  expect(result.current.codexHost).toEqual(deviceId ? { deviceId } : null)
})
