/*
 * Drives the catalog refresh with a manual clock and fake reads, and looks at the provider and
 * capability caches it fills. Those caches belong to their modules and outlive a test, so the
 * providers are cleared before each one, and the tests end with a dispose or cancel that drops the
 * computer again.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { ManualClock, settle } from '@/lib/manual-clock'
import { clearAllDeviceProviders, getCachedDeviceProviders, getDeviceFetchEpoch } from '../device-providers'
import { getCachedAgentCapabilities } from './agent-capabilities-cache'
import { createDeviceCatalogRefresh } from './device-catalog-refresh'

let clock: ManualClock
let isReadable: boolean
let readProviders: ReturnType<typeof vi.fn<() => Promise<{ providers: [] }>>>
let refresh: ReturnType<typeof createDeviceCatalogRefresh>
beforeEach(() => {
  clearAllDeviceProviders()
  clock = new ManualClock()
  isReadable = true
  readProviders = vi.fn(async () => ({ providers: [] as [] }))
  refresh = createDeviceCatalogRefresh({
    clock,
    // Reads the variable at call time, so a test can change the answer halfway.
    canRead: () => isReadable,
    // The value that the first test expects to find marked after the providers were read.
    connectionEpoch: () => 7,
    readProviders,
    readCapabilities: async () => ({ hasFastMode: true }),
  })
})

test('a burst of announcements leads to one read of providers and agents', async () => {
  for (let at = 0; at < 3; at++) refresh.notify('pc')
  // As long as the coalescing window, so its timer just fires.
  await clock.advance(50)
  expect(readProviders).toHaveBeenCalledTimes(1)
  expect([getCachedDeviceProviders('pc'), getDeviceFetchEpoch('pc')]).toEqual([{ providers: [] }, 7])
  expect(getCachedAgentCapabilities('pc pi')?.hasFastMode).toBe(true)
  refresh.dispose()
  // Dispose also takes out what had been read, and leaves no timer behind.
  expect([getCachedDeviceProviders('pc'), clock.pending]).toEqual([undefined, 0])
})

test('what cannot be read now is read as soon as it can', async () => {
  isReadable = false
  refresh.notify('pc')
  // Well past the window: the refresh has been tried and is waiting for the computer to become
  // readable.
  await clock.advance(100)
  expect(readProviders).not.toHaveBeenCalled()
  isReadable = true
  refresh.wake()
  await settle(40)
  expect(readProviders).toHaveBeenCalledTimes(1)
  refresh.dispose()
})

test('answers that come after the refresh was cancelled are not kept', async () => {
  // A placeholder until the read starts, when it becomes the resolve function of that read's
  // promise.
  let answer = (_: { providers: [] }) => {}
  readProviders.mockImplementation(() => new Promise((resolve) => (answer = resolve)))
  refresh.notify('pc')
  await clock.advance(50)
  refresh.cancel('pc')
  answer({ providers: [] })
  await settle(40)
  expect([getCachedDeviceProviders('pc'), refresh.deviceIds(), clock.pending]).toEqual([undefined, [], 0])
})
