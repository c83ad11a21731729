/*
 * Counts the action before and after the release, on a clock moved by hand. A drift of 12 still
 * fires at 300 ms; one of 13 cancels the wait, so the release acts.
 */
import { expect, it, vi } from 'vitest'
import { ManualClock } from '@/lib/manual-clock'
import { createPressFallback } from './use-composer-press-fallback'

it.each([
  ['is released soon', 100, 0, 1],
  ['is held still', 400, 12, 1],
  ['drifts away and is released', 400, 13, 1],
])('acts once for a touch that %s', async (_, heldMs, drift, times) => {
  const clock = new ManualClock()
  const act = vi.fn()
  const press = createPressFallback(act, clock)
  press.begin(0, 0)
  press.move(drift, 0)
  await clock.advance(heldMs)
  const atHold = act.mock.calls.length
  press.release()
  expect(act).toHaveBeenCalledTimes(times)
  expect(atHold).toBe(heldMs >= 300 && drift <= 12 ? 1 : 0)
})
