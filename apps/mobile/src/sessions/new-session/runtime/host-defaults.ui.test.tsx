/*
 * Runs the hook against a stubbed device link and a fake transport, then waits for the answers to
 * reach its result. The store behind the hook outlives a single test, so each test takes a device
 * id of its own.
 */
import { renderHook, waitFor } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import type { MobileTamberTransport } from '@/device-link/provider/host-transport'
import { useHostDefaults } from './host-defaults'

// The hook sleeps 1,500 ms between asks; without this the third answer would come too late for
// `waitFor`.
vi.mock('@/lib/clock', async (original) => ({ ...(await original<object>()), sleep: async () => undefined }))
const computer = vi.hoisted(() => ({ isWithinReach: true }))
vi.mock('@/device-link/provider/device-link-context', () => {
  // One object for all renders: `openLink` is a dependency of the hook's effect, which a new
  // function would start again.
  const operations = { openLink: async () => undefined }
  return {
    useDeviceConnection: () => ({ connectionEpoch: 1 }),
    useIsDeviceWithinReach: () => computer.isWithinReach,
    useDeviceLinkOperations: () => operations,
  }
})

test('a computer that never says that it is done is asked three times, and its last word counts', async () => {
  const getNewTamberDefaults = vi.fn(async () => ({ model: 'opus', providerId: 'anthropic', effort: 'high' }))
  const transport = { getNewTamberDefaults } as unknown as MobileTamberTransport
  const { result } = renderHook(() => useHostDefaults('old', transport))
  await waitFor(() => expect(result.current.pi).toMatchObject({ model: 'opus', effort: 'high' }))
  // Three agent kinds, three asks each: without `settled`, only the third answer is stored.
  expect(getNewTamberDefaults).toHaveBeenCalledTimes(3 * 3)
})

test('a computer that was off is asked once it is back', async () => {
  computer.isWithinReach = false
  const getNewTamberDefaults = vi.fn(async () => ({ model: 'opus', providerId: 'anthropic', settled: true }))
  const transport = { getNewTamberDefaults } as unknown as MobileTamberTransport
  const { result, rerender } = renderHook(() => useHostDefaults('attic', transport))
  expect(result.current.pi).toBeUndefined()
  computer.isWithinReach = true
  // Changing the flag notifies nobody, so the hook sees it only when rendered again.
  rerender()
  await waitFor(() => expect(result.current.pi).toMatchObject({ model: 'opus' }))
})
