/*
 * Checks the order functions with short lists whose results can be followed by hand.
 */
import { expect, test } from 'vitest'
import {
  projectDropIndexFromY,
  reconcileManualProjectOrder,
  reorderVisibleProjectByDropIndex,
  resolveVirtualizedDropIndex,
} from './manual-project-order'

test('dragging moves the shown projects among their places and leaves the hidden ones', () => {
  const stored = ['X', 'A', 'Y', 'B', 'Z', 'C']
  const drop = (key: string, index: number) => reorderVisibleProjectByDropIndex(stored, ['A', 'B', 'C'], key, index)
  // A, B and C hold places 1, 3 and 5. The new order C, A, B is dealt into these, and X, Y and Z
  // stay.
  expect(drop('C', 0)).toEqual(['X', 'C', 'Y', 'A', 'Z', 'B'])
  // 7.6 is rounded to 8 and then limited to 2, the number of other shown projects.
  expect(drop('A', 7.6)).toEqual(['X', 'B', 'Y', 'C', 'Z', 'A'])
  expect(drop('B', 1)).toBeNull()
  expect(drop('Y', 0)).toBeNull()
})

test('a saved order follows a project whose path is written in another way', () => {
  // The path that is gone drops out, the current spelling wins, and the new project follows at the
  // end.
  const saved = ['device:pc:C:\\Work\\Site\\', 'device:pc:/gone', 'device:pc:/app']
  const current = ['device:pc:/app', 'device:pc:/new', 'device:pc:c:/work/site']
  expect(reconcileManualProjectOrder(saved, current)).toEqual([
    'device:pc:c:/work/site',
    'device:pc:/app',
    'device:pc:/new',
  ])
})

test('a place among the drawn headers is found among all of them', () => {
  const all = [...'abcdefghij']
  const place = (index: number) => resolveVirtualizedDropIndex(all, ['d', 'e', 'f', 'g'], 'e', index)
  // Without e, the keys d, f and g stand at 3, 4 and 5; index 3 lies behind g, which gives 6.
  expect([place(0), place(1), place(3)]).toEqual([3, 4, 6])
  expect(resolveVirtualizedDropIndex(all, ['d'], 'd', 0)).toBeNull()
  // The middles lie at 20, 70 and 120. A y of exactly 20 already counts as below the first header.
  const layouts = [0, 50, 100].map((y) => ({ y, height: 40 }))
  expect([19, 20, 69, 200].map((y) => projectDropIndexFromY(layouts, y))).toEqual([0, 1, 1, 3])
})
