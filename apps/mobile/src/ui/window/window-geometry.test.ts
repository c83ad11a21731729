/*
 * Checks how folds, cameras and the keyboard limit the places for controls and the header row. The
 * helpers build a window of 800 by 1000 without insets, and each test changes only what it needs,
 * so the expected numbers can be worked out by hand.
 */
import { expect, test } from 'vitest'
import {
  type AdaptiveWindow,
  avoidReservedRegions,
  controlRegion,
  floatingTopRow,
  keyboardControlRegion,
  type WindowRegion,
  windowDivision,
} from './window-geometry'

const window = (changes: Partial<AdaptiveWindow> = {}): AdaptiveWindow => ({
  width: 800,
  height: 1000,
  insets: { top: 0, right: 0, bottom: 0, left: 0 },
  regularWidth: true,
  regularHeight: true,
  barEdge: 'none',
  regions: [],
  reservedRegionsSupported: true,
  ...changes,
})
const region = (kind: WindowRegion['kind'], x: number, y: number, width: number, height: number): WindowRegion => ({
  kind,
  x,
  y,
  width,
  height,
})

// A fold along the height must cover 800 of the 1000, so 790 is too little. The one at x = 0
// leaves nothing on its left.
test.each([
  ['a hinge without width', region('division', 400, 0, 0, 1000), 'vertical'],
  ['a fold across', region('division', 0, 490, 800, 20), 'horizontal'],
  ['one at the very edge', region('division', 0, 0, 20, 1000), undefined],
  ['one that covers 79 %', region('division', 400, 0, 20, 790), undefined],
  ['a broken one', region('division', Number.NaN, 0, 20, 1000), undefined],
])('%s divides the window: %s', (_name, fold, axis) => {
  expect(windowDivision(window({ regions: [fold] }))?.axis).toBe(axis)
})

// A keyboard of 400 ends the free space at 600, which leaves 90 below the fold, under the minimum
// of 140. One of 300 leaves 190, which is enough.
test('controls keep to the lower half of a folded window, and move up when the keyboard takes it', () => {
  const folded = window({ regions: [region('division', 0, 490, 800, 20)] })
  expect(controlRegion(folded)).toMatchObject({ y: 510, height: 490 })
  expect(keyboardControlRegion(folded, 400)).toMatchObject({ y: 0, height: 490 })
  expect(keyboardControlRegion(folded, 300)).toMatchObject({ y: 510, height: 190 })
})

// The strips below and to the right both measure 8000, and the one below is compared first. The
// second camera only touches the edge at x = 100, which is no overlap.
test('the larger piece beside a camera is kept, the lower one of two equals', () => {
  const square = { x: 0, y: 0, width: 100, height: 100 }
  expect(avoidReservedRegions(square, [region('occlusion', 0, 0, 20, 20)])).toEqual({
    x: 0,
    y: 20,
    width: 100,
    height: 80,
  })
  expect(avoidReservedRegions(square, [region('occlusion', 100, 0, 20, 20)])).toEqual(square)
})

// The row's top is 80 - 44 - 12 = 24. With an inset of 60 it would be 4, less than the margin of
// 12. The last camera reaches down to 40 and so cuts into the row.
test('the header shares the status row only where it has the room', () => {
  const status = region('occlusion', 700, 0, 100, 80)
  const wide = window({ insets: { top: 80, right: 0, bottom: 0, left: 0 }, regions: [status] })
  expect(floatingTopRow(wide, 44)).toEqual({ top: 24, left: 12, right: 108, sharedStatusRow: true })
  expect(floatingTopRow({ ...wide, insets: { ...wide.insets, top: 60 } }, 44).sharedStatusRow).toBe(false)
  expect(floatingTopRow({ ...wide, regions: [status, region('occlusion', 300, 0, 40, 40)] }, 44).sharedStatusRow).toBe(
    false,
  )
})
