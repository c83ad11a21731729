/*
 * Plays touch sequences into a TapTracker and counts how often a target that was not under the
 * touch is told.
 */
import { expect, test, vi } from 'vitest'
import { TapTracker } from './tap-tracker'

/**
 * `fingers` is how many remain on the screen after the step, so the last lift has 0. With y fixed
 * at 0, x alone is the distance.
 */
type Step = ['start' | 'move' | 'end' | 'cancel', x: number, at: number, fingers: number]

// Both limits are inclusive: 8 points and 500 ms still make a tap, 9 points or 501 ms do not.
test.each<[string, number, Step[]]>([
  [
    'a short touch that ends 8 points away',
    1,
    [
      ['start', 0, 0, 1],
      ['end', 8, 500, 0],
    ],
  ],
  [
    'a touch that strays and comes back',
    0,
    [
      ['start', 0, 0, 1],
      ['move', 9, 10, 1],
      ['end', 0, 20, 0],
    ],
  ],
  [
    'a touch held too long',
    0,
    [
      ['start', 0, 0, 1],
      ['end', 0, 501, 0],
    ],
  ],
  [
    'a second finger',
    0,
    [
      ['start', 0, 0, 1],
      ['start', 0, 5, 2],
      ['end', 0, 9, 1],
      ['end', 0, 10, 0],
    ],
  ],
  [
    'a touch that the system takes',
    0,
    [
      ['start', 0, 0, 1],
      ['cancel', 0, 5, 0],
      ['end', 0, 9, 0],
    ],
  ],
])('%s counts as %s taps', (_what, count, steps) => {
  const taps = new TapTracker()
  const outside = vi.fn()
  const inside = vi.fn()
  taps.register({ contains: () => false, onOutsideTap: outside })
  taps.register({ contains: () => true, onOutsideTap: inside })
  for (const [step, pageX, timestamp, fingers] of steps) taps[step]({ pageX, pageY: 0, timestamp, fingers })
  expect(outside).toHaveBeenCalledTimes(count)
  expect(inside).not.toHaveBeenCalled()
})
