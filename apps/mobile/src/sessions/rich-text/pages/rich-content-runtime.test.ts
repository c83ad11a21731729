/*
 * Checks on a manual clock when waiting jobs run, and then which values the cache refuses, keeps
 * and drops.
 */
import { expect, test } from 'vitest'
import { ManualClock } from '@/lib/manual-clock'
import { RichContentRuntime } from './rich-content-runtime'

test('heavy content appears one by one and waits for the scrolling to end', async () => {
  const clock = new ManualClock()
  const runtime = new RichContentRuntime(undefined, clock)
  const shown: string[] = []
  for (const name of ['a', 'b', 'c']) {
    runtime.request(() => {
      shown.push(name)
      // The failure of one job must not hold up those behind it.
      if (name === 'a') throw new Error('broken diagram')
    })
  }
  await clock.advance(39)
  expect(shown).toEqual([])
  await clock.advance(1)
  expect(shown).toEqual(['a'])
  // 'b' was due at 140. The scroll at 110 moves it to 110 + 180 = 290, so nothing happens at 289.
  await clock.advance(70)
  runtime.onScroll()
  await clock.advance(179)
  expect(shown).toEqual(['a'])
  await clock.advance(1)
  expect(shown).toEqual(['a', 'b'])
  await clock.advance(100)
  expect(shown).toEqual(['a', 'b', 'c'])
})

test('keeps what was drawn last, within its size', () => {
  const runtime = new RichContentRuntime()
  // Key and value count two bytes a character: 1 + 1,048,575 characters are exactly the 2 MiB
  // allowed. One more is refused, and the earlier value stays.
  expect(runtime.set('k', 'x'.repeat(1024 * 1024 - 1))).toBe(true)
  expect(runtime.set('k', 'x'.repeat(1024 * 1024))).toBe(false)
  expect(runtime.get('k')).toHaveLength(1024 * 1024 - 1)
  // A hundred small entries beside `k` are one too many. `small-0` is read in each round and stays
  // fresh, so `k` is the one to go.
  for (let index = 0; index < 100; index++) {
    runtime.set(`small-${index}`, 'x')
    runtime.get('small-0')
  }
  expect(runtime.get('k')).toBeUndefined()
  expect(runtime.get('small-0')).toBe('x')
})
