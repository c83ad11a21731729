/*
 * Checks a store with room for two keys: one key too many drops the oldest, and a listener that
 * throws is reported without keeping the next from being told.
 */
import { expect, test, vi } from 'vitest'
import { createExpandedBlockStore } from './expanded-blocks'

test('the block opened first is forgotten first', () => {
  const onSubscriberError = vi.fn()
  const store = createExpandedBlockStore({ maxEntries: 2, onSubscriberError })
  const told = vi.fn()
  store.subscribe(() => {
    throw new Error('broken')
  })
  const stop = store.subscribe(told)
  for (const key of ['a', 'b', 'b', 'constructor']) store.setExpanded(key, true)
  expect(['a', 'b', 'constructor'].map(store.isExpanded)).toEqual([false, true, true])
  // Four calls make three changes, since the second "b" changes nothing.
  expect([told.mock.calls.length, onSubscriberError.mock.calls.length]).toEqual([3, 3])
  stop()
  store.setExpanded('b', false)
  expect(told).toHaveBeenCalledTimes(3)
})
