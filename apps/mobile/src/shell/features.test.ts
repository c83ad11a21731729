/*
 * Checks that what was cached for one account is gone once another owns the app. Importing
 * './features' for its side effect registers the features whose caches are cleared.
 */
import { expect, test } from 'vitest'
import { clearCachesWithAccount } from '@/auth/account-features'
import { setMobileAuthOwner } from '@/auth/auth-owner'
import { fetchDeviceApiKeyStatus, getCachedDeviceApiKeyStatus } from '@/device-link/provider/device-model-meta'
import { revokedDevicesStore } from '@/device-link/provider/revoked-devices'
import './features'

test('another account finds nothing that was read for the last one', async () => {
  const stop = clearCachesWithAccount()
  setMobileAuthOwner('ada')
  await fetchDeviceApiKeyStatus('computer', async () => true)
  revokedDevicesStore.markRevoked('computer')
  // Setting the same owner again is no change, so the cached status must survive it.
  setMobileAuthOwner('ada')
  expect(getCachedDeviceApiKeyStatus('computer')).toBeDefined()
  setMobileAuthOwner('grace')
  expect(getCachedDeviceApiKeyStatus('computer')).toBeUndefined()
  expect(revokedDevicesStore.has('computer')).toBe(false)
  stop()
})
