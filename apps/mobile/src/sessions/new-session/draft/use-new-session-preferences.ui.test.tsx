/*
 * Renders the hook over an in-memory store and makes one choice before the stored ones are read
 * and one after.
 */
import { act, renderHook, waitFor } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { useNewSessionPreferences } from './use-new-session-preferences'

// The factory is hoisted above the imports, so the map has to be created inside it.
vi.mock('@/platform/storage/key-value-store', () => {
  const texts = new Map<string, string>()
  return {
    keyValueStore: {
      getItem: async (key: string) => texts.get(key) ?? null,
      setItem: async (key: string, text: string) => void texts.set(key, text),
    },
  }
})

test('a choice counts from the moment it is made, even before the earlier ones are read', async () => {
  const { result } = renderHook(useNewSessionPreferences)
  // Still null here; the hook keeps the update and lays it over what the read brings.
  act(() => result.current.remember({ workspaceKind: 'dialogue' }))
  await waitFor(() => expect(result.current.preferences?.workspaceKind).toBe('dialogue'))
  act(() => result.current.remember({ permissionModeForAgent: { agentKind: 'pi', mode: 'ask' } }))
  expect(result.current.preferences?.permissionModeByAgent.pi).toBe('ask')
})
