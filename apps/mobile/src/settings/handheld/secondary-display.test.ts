/*
 * Follows the wishes through the mover: the first `true` moves to 4, the next `false` to 0,
 * repeats do nothing, and `true` without a second display gives 0.
 */
import { expect, test } from 'vitest'
import { createDisplayMover } from './secondary-display'

test('moves the app only when the wish for the second display changes', () => {
  const moves: number[] = []
  const displays = [
    { id: 0, isDefault: true },
    { id: 4, isDefault: false },
  ]
  const move = createDisplayMover({
    getDisplays: () => displays,
    moveToDisplay: async (id) => void moves.push(id),
  })
  for (const wanted of [false, true, true, false, false]) move(wanted)
  displays.pop()
  move(true)
  expect(moves).toEqual([4, 0, 0])
})
