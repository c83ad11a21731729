/*
 * Checks how `takePhoto` treats camera failures, with both Expo pickers mocked.
 */
import { expect, test, vi } from 'vitest'
import { takePhoto } from './pickers.ts'

/**
 * `vi.mock` is moved above the imports, so the function its factory uses must be hoisted too.
 */
const launchCameraAsync = vi.hoisted(() => vi.fn())
vi.mock('expo-document-picker', () => ({}))
vi.mock('expo-image-picker', () => ({
  launchCameraAsync,
  requestCameraPermissionsAsync: async () => ({ granted: true }),
}))

test('a phone without a camera says so; any other failure stays one', async () => {
  launchCameraAsync.mockRejectedValueOnce(Object.assign(new Error(), { code: 'ERR_MISSING_ACTIVITY_TO_HANDLE_INTENT' }))
  expect(await takePhoto()).toEqual({ outcome: 'unavailable' })
  // A code-less error must reach the caller unchanged.
  launchCameraAsync.mockRejectedValueOnce(new Error('disk full'))
  await expect(takePhoto()).rejects.toThrow('disk full')
})
