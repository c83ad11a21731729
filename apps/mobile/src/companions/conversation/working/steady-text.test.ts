/*
 * Drives the slowed-down text with a hand-moved clock, so the one-second rule is checked without
 * real waiting.
 */
import { expect, test } from 'vitest'
import { ManualClock } from '@/lib/manual-clock'
import { SteadyText } from './steady-text'

test('each text stays for a second, and those between are left out', async () => {
  const clock = new ManualClock()
  const text = new SteadyText('a', clock)
  for (const next of ['b', 'c', 'd']) {
    text.set(next)
    await clock.advance(100)
  }
  expect(text.shown.get()).toBe('a')
  // Three steps of 100 ms and these 700 make exactly the 1000 since construction.
  await clock.advance(700)
  expect(text.shown.get()).toBe('d')
  text.set('e')
  // Returning to the shown text cancels the timer that "e" started, hence nothing pending.
  text.set('d')
  await clock.advance(2000)
  expect([text.shown.get(), clock.pending]).toEqual(['d', 0])
})
