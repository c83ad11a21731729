/*
 * Drives the hook with a fake link whose reach and answers the tests set, while the capabilities
 * cache is the real one. Covered are the new attempt after a computer comes back, and entries
 * dropped in the middle of a request.
 */
import { renderHook, waitFor } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { evictAgentCapabilitiesForDevice } from '@/device-link/provider/catalogs/agent-capabilities-cache'
import { useAgentCapabilities } from './use-agent-capabilities'

/**
 * vi.mock is moved above the imports, so what its factories use has to exist by then. Operations
 * and transport stay the same objects, since the hook's effect depends on them and would otherwise
 * ask again at each draw.
 */
const link = vi.hoisted(() => ({
  isWithinReach: false,
  operations: { openLink: async () => undefined },
  transport: { getCapabilities: vi.fn() },
}))
vi.mock('@/device-link/provider/device-link-context', () => ({
  useDeviceLinkOperations: () => link.operations,
  useIsDeviceWithinReach: () => link.isWithinReach,
}))
vi.mock('@/device-link/provider/use-host-transport', () => ({ useMobileTamberTransport: () => link.transport }))

const ANSWER = { availableModels: [], effortLevels: [], permissionModes: [], hasFastMode: true }

test('a computer that was away is asked again once it is back', async () => {
  const { getCapabilities } = link.transport
  getCapabilities.mockRejectedValueOnce(new Error('[DEVICE_OFFLINE] it is off'))
  getCapabilities.mockResolvedValue(ANSWER)
  const { result, rerender } = renderHook(() => useAgentCapabilities('desk', 'pi'))
  await waitFor(() => expect(result.current.error).toBeTruthy())
  link.isWithinReach = true
  // The fake reach is a plain field that tells nobody, so the hook reads it only at a new draw.
  rerender()
  await waitFor(() => expect(result.current).toMatchObject({ error: null, capabilities: { hasFastMode: true } }))
})

test.each([
  ['answers', async () => ANSWER, null],
  ['fails', () => Promise.reject(new Error('[DEVICE_OFFLINE] it is off')), expect.any(String)],
])(
  'what was known of a computer is dropped while it is asked: it %s, and nobody waits for ever',
  async (_, ends, error) => {
    const { getCapabilities } = link.transport
    // Only the first call drops the entries. The answering case is then outdated and asks again,
    // and gets the ANSWER that the first test's mockResolvedValue left in place.
    getCapabilities.mockImplementationOnce(async () => {
      evictAgentCapabilitiesForDevice('attic')
      return ends()
    })
    const { result } = renderHook(() => useAgentCapabilities('attic', 'codex'))
    await waitFor(() => expect(result.current).toMatchObject({ loading: false, error }))
  },
)
