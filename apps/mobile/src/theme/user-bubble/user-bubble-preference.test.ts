/*
 * Exercises the bubble preference against the key-value store: a choice that races the first read,
 * two quick writes, and a write that fails. The module is imported afresh for each test, because
 * its read flag, save counter and current value live at module level.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { keyValueStore } from '@/platform/storage/key-value-store'

const KEY = 'zephyn.mobile.user-bubble.v1'
let module: typeof import('./user-bubble-preference')
beforeEach(async () => {
  vi.resetModules()
  await keyValueStore.removeItem(KEY)
  module = await import('./user-bubble-preference')
})

test('a colour chosen while the stored one is read wins, and the last of two quick choices is kept', async () => {
  // Imported after the reset, so this is the instance that the module under test uses.
  const { keyValueStore: store } = await import('@/platform/storage/key-value-store')
  await store.setItem(KEY, 'peach')
  const read = module.readUserBubblePreference()
  const saved = [module.saveUserBubblePreference('red'), module.saveUserBubblePreference('#ABCDEF')]
  await Promise.all([read, ...saved])
  expect(module.userBubblePreference.get()).toBe('#abcdef')
  expect(await store.getItem(KEY)).toBe('#abcdef')
  // Without "#" this is no colour; it parses to "default", which removes the entry.
  await module.saveUserBubblePreference('abcdef')
  expect(await store.getItem(KEY)).toBeNull()
})

test('a choice that can not be stored still colours this run, and later ones are stored', async () => {
  const { keyValueStore: store } = await import('@/platform/storage/key-value-store')
  vi.spyOn(store, 'setItem').mockRejectedValueOnce(new Error('disk full'))
  await expect(module.saveUserBubblePreference('blue')).rejects.toThrow('disk full')
  expect(module.userBubblePreference.get()).toBe('blue')
  // The earlier rejection must not stop the queue of writes.
  await module.saveUserBubblePreference('sage')
  expect(await store.getItem(KEY)).toBe('sage')
})
