/*
 * Pins down the arithmetic of a carried tag: rounding to the nearest row, and clamping at both
 * ends.
 */
import { expect, test } from 'vitest'
import { nextTagScroll, tagLandingIndex } from './tag-landing'

test('a carried tag lands where it was let go, inside the list', () => {
  expect([2.4, 2.5, 9, -9].map((rows) => tagLandingIndex(1, rows * 44, 5))).toEqual([3, 4, 4, 0])
})

test('at the ends of a long list it scrolls along; a short list stays where it is', () => {
  // Twenty rows are 880 high in a window of 300; 110 is within 40 of its top, 395 of its bottom.
  expect([110, 250, 395].map((finger) => nextTagScroll(50, finger, 100, 300, 20))).toEqual([44, 50, 56])
  expect([395, 101].map((finger) => nextTagScroll(0, finger, 100, 300, 4))).toEqual([0, 0])
})
