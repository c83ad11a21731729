/*
 * Checks by worked numbers how sheet heights are derived, where a released sheet settles, how far
 * a drag may reach, and how a modal is placed in its window.
 */
import { expect, test } from 'vitest'
import { modalLayout } from './modal-layout'
import { applyContextSheetDrag, computeContextSheetSnapHeights, settleContextSheetDrag } from './snap-heights'

// In the first row the top gap is max(64, 47 + 12) = 64, so full is 748; in the last, unusable
// input counts as 812 and 0.
test.each([
  [812, 47, { half: 455, full: 748 }],
  [915, 24, { half: 512, full: 851 }],
  [500, 0, { half: 320, full: 436 }],
  [300, 0, { half: 320, full: 320 }],
  [Number.NaN, -5, { half: 455, full: 748 }],
])('a screen of %s under an inset of %s', (screenHeight, safeAreaTopInset, heights) => {
  expect(computeContextSheetSnapHeights({ screenHeight, safeAreaTopInset })).toEqual(heights)
})

// The sheet closes below 455 × 0.62 = 282.1, and full begins at the midpoint, 601.5.
test.each([
  [282, 'dismiss'],
  [283, 'half'],
  [601, 'half'],
  [602, 'full'],
])('let go at %s points, the sheet settles: %s', (draggedHeight, target) => {
  expect(settleContextSheetDrag({ draggedHeight, heights: { half: 455, full: 748 } })).toBe(target)
})

test('a drag never leaves the range from nothing to full', () => {
  const heights = { half: 455, full: 748 }
  expect(applyContextSheetDrag({ heights, startHeight: 455, translationY: -900 })).toBe(748)
  expect(applyContextSheetDrag({ heights, startHeight: 455, translationY: 900 })).toBe(0)
})

// A floating modal is centred: x is (1024 − 560) / 2 = 232. A window 30 high leaves it no height.
test.each([
  [1024, 768, { floating: true, region: { x: 232, y: 64, width: 560, height: 640 } }],
  [599, 900, { floating: false, region: { x: 0, y: 0, width: 599, height: 900 } }],
  [500, 500, { floating: false, region: { x: 0, y: 0, width: 500, height: 500 } }],
  [844, 30, { floating: true, region: { x: 142, y: 15, width: 560, height: 0 } }],
])('a modal in a %s by %s window', (width, height, layout) => {
  const insets = { top: 0, right: 0, bottom: 0, left: 0 }
  const window = { width, height, insets, barEdge: 'none', regions: [], reservedRegionsSupported: false }
  expect(modalLayout({ ...window, regularWidth: width >= 600, regularHeight: height >= 600 })).toEqual(layout)
})
