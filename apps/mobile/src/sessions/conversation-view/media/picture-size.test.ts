/*
 * Checks how a picture's own size is fitted into a box of 280 by 180.
 */
import { expect, test } from 'vitest'
import { attachmentImageDisplaySize } from './picture-size'

// The photo's scale is min(280 / 4000, 180 / 3000, 1) = 0.06, giving 240 × 180. The line's is
// 0.07: its height rounds to 0 and is raised to 1.
test.each([
  ['a photo', { width: 4000, height: 3000 }, { width: 240, height: 180 }],
  ['a picture of a phone’s screen', { width: 1080, height: 2400 }, { width: 81, height: 180 }],
  ['a small one', { width: 90, height: 60 }, { width: 90, height: 60 }],
  ['a line', { width: 4000, height: 1 }, { width: 280, height: 1 }],
  ['a drawing without a size', { width: 0, height: 0 }, { width: 280, height: 180 }],
  ['one that has not loaded', undefined, { width: 280, height: 180 }],
])('%s is shown whole and never enlarged', (_, natural, shown) => {
  expect(attachmentImageDisplaySize(natural, 280, 180)).toEqual(shown)
})
