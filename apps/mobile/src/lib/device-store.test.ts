import { expect, test, vi } from 'vitest'
import { DeviceStore } from './device-store'

test('an answer that began before the eviction reaches its caller only', async () => {
  const store = new DeviceStore<string>()
  const changed = vi.fn()
  store.subscribe('a', changed)
  let answer = (_: string) => {}
  const late = store.read('a', () => new Promise((resolve) => (answer = resolve)))
  expect(store.read('a', async () => 'second')).toBe(late)
  await Promise.resolve()
  store.evict('a')
  const fresh = store.read('a', async () => 'fresh')
  await fresh
  answer('late')
  expect(await late).toBe('late')
  expect(store.get('a')).toBe('fresh')
  expect(changed).toHaveBeenCalledTimes(1)
})
