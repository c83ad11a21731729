import { renderHook, waitFor } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { useAgentCapabilities } from './use-agent-capabilities'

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

test('a computer that was away is asked again once it is back', async () => {
  const { getCapabilities } = link.transport
  getCapabilities.mockRejectedValueOnce(new Error('[DEVICE_OFFLINE] it is off'))
  getCapabilities.mockResolvedValue({ availableModels: [], effortLevels: [], permissionModes: [], hasFastMode: true })
  const { result, rerender } = renderHook(() => useAgentCapabilities('desk', 'pi'))
  await waitFor(() => expect(result.current.error).toBeTruthy())
  link.isWithinReach = true
  rerender()
  await waitFor(() => expect(result.current).toMatchObject({ error: null, capabilities: { hasFastMode: true } }))
})
