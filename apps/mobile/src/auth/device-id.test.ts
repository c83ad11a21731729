/*
 * Runs `ensureDeviceId` against a mocked secure store to pin down when a new id is written: not
 * after one failed read, and only once when two calls overlap.
 */
import { expect, test, vi } from 'vitest'
import { ensureDeviceId } from './device-id'

/**
 * `vi.mock` is moved above the imports, so the store it hands out has to be hoisted as well.
 */
const store = vi.hoisted(() => ({ getItem: vi.fn(), setItem: vi.fn(async () => undefined), removeItem: vi.fn() }))
vi.mock('@/platform/storage/secure-store', () => ({ secureStore: store }))

test('one failed read does not give the phone a new identity', async () => {
  store.getItem.mockRejectedValueOnce(new Error('busy')).mockResolvedValue('stored-id')
  expect(await ensureDeviceId()).toBe('stored-id')
  expect(store.setItem).not.toHaveBeenCalled()
})

test('callers of the first run share one new id', async () => {
  store.getItem.mockResolvedValue(null)
  const [first, second] = await Promise.all([ensureDeviceId(), ensureDeviceId()])
  expect(first).toMatch(/^[\da-f]{8}-[\da-f]{4}-4[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/)
  expect(second).toBe(first)
  expect(store.setItem).toHaveBeenCalledOnce()
})
