/*
 * Plays short scripts of cache calls, then checks three things: the keys left in order of use, the
 * values evicted in order, and the byte total.
 */
import { expect, test } from 'vitest'
import { LruCache } from './lru-cache'

test.each<[string, { maxEntries?: number; maxBytes?: number }, string, string, string]>([
  ['drops what was used longest ago', { maxEntries: 2 }, 'set a1 set b1 get a set c1', 'a c', 'b1'],
  ['does not count a peek as use', { maxEntries: 2 }, 'set a1 set b1 peek a set c1', 'b c', 'a1'],
  ['counts a replaced value once', { maxBytes: 5 }, 'set a3 set a2 set b3', 'a b', ''],
  ['drops as many as the bytes ask for', { maxBytes: 5 }, 'set a2 set b2 set c4', 'c', 'a2 b2'],
  ['drops a value above the whole budget alone', { maxBytes: 5 }, 'set a2 set b2 set c6', 'a b', 'c6'],
  ['forgets the old value of a key whose new one is too large', { maxBytes: 5 }, 'set a2 set a6', '', 'a6'],
])('%s', (_case, limits, script, left, evicted) => {
  const dropped: string[] = []
  const cache = new LruCache<string, string>({
    ...limits,
    // A value spells out its own key and size: `a3` is stored under `a` and counts 3 bytes.
    sizeOf: (value) => Number(value.slice(1)),
    onEvict: (_key, value) => dropped.push(value),
  })
  for (const [, action, value] of script.matchAll(/(\w+) (\w+)/g) as Iterable<[string, string, string]>) {
    if (action === 'set') cache.set(value.charAt(0), value)
    else cache[action as 'get' | 'peek'](value)
  }
  expect([[...cache.keys()].join(' '), dropped.join(' ')]).toEqual([left, evicted])
  // Recounts the bytes from what is left, so a replacement or eviction that failed to subtract the
  // old size would show. `peek` leaves the order of use alone, and an emptied cache must report 0.
  expect(cache.bytes).toBe([...cache.keys()].reduce((sum, key) => sum + Number(cache.peek(key)?.slice(1)), 0))
})
