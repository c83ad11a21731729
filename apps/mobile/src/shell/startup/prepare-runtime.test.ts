/*
 * Checks that importing the runtime preparation gives an engine without `crypto` the system's
 * random ids. The import stands inside the test because the work happens on loading, after
 * `crypto` is gone.
 */
import { createRequestId } from 'tamber-shared/envelope'
import { afterEach, expect, test, vi } from 'vitest'

vi.mock('@/platform/device/crypto', () => ({ randomUuid: () => 'the-system’s', randomBytes: () => new Uint8Array() }))
vi.mock('@/platform/screen/hairlines', () => ({ drawFineHairlines() {} }))
vi.mock('./script-error-guard', () => ({ installScriptErrorGuard() {} }))
afterEach(() => void vi.unstubAllGlobals())

test('an engine without randomness names requests by the system’s', async () => {
  vi.stubGlobal('crypto', undefined)
  await import('./prepare-runtime')
  expect(createRequestId()).toBe('the-system’s')
})
