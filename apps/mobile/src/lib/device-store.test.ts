/*
 * Checks what happens to a running read when its computer is evicted or invalidated. Promises
 * resolved by hand hold an answer back, so that each test fixes the order of events itself.
 */
import { expect, test, vi } from 'vitest'
import { DeviceStore } from './device-store'

test('an answer that began before the eviction reaches its caller only', async () => {
  const store = new DeviceStore<string>()
  const changed = vi.fn()
  store.subscribe('a', changed)
  let answer = (_: string) => {}
  const late = store.read('a', () => new Promise((resolve) => (answer = resolve)))
  expect(store.read('a', async () => 'second')).toBe(late)
  // The store starts a load one microtask later; until then `answer` is still the empty function.
  await Promise.resolve()
  store.evict('a')
  const fresh = store.read('a', async () => 'fresh')
  await fresh
  answer('late')
  expect(await late).toBe('late')
  expect(store.get('a')).toBe('fresh')
  // The one call is for "fresh": evicting a key without a value notifies nobody, and the late
  // answer is not stored.
  expect(changed).toHaveBeenCalledTimes(1)
})

test('after an invalidation the next read waits for the running one, then asks anew', async () => {
  const store = new DeviceStore<string>('Read superseded')
  let answer = (_: string) => {}
  const old = store.read('a', () => new Promise((resolve) => (answer = resolve)))
  await Promise.resolve()
  store.invalidate('a')
  const started = vi.fn(async () => 'new')
  const next = store.read('a', started)
  await Promise.resolve()
  expect(started).not.toHaveBeenCalled()
  answer('old')
  expect([await old, await next, store.get('a')]).toEqual(['old', 'new', 'new'])

  const third = store.read('a', () => new Promise((resolve) => (answer = resolve)))
  await Promise.resolve()
  store.invalidate('a')
  const waiting = store.read('a', started)
  // This second invalidation outdates the waiting read too, so it rejects without ever starting
  // its load.
  store.invalidate('a')
  answer('old')
  await third
  await expect(waiting).rejects.toThrow('Read superseded')
})
