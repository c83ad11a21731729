import { expect, test } from 'vitest'
import { placeMenu } from './menu-placement'

const region = { x: 0, y: 40, width: 400, height: 760 }
const menu = { width: 280, height: 300 }

test.each([
  ['below, from its left edge', { x: 20, y: 100, width: 100, height: 40 }, { left: 20, top: 144 }],
  ['below, to its right edge', { x: 350, y: 100, width: 40, height: 40 }, { left: 110, top: 144 }],
  ['above when it would not fit below', { x: 20, y: 700, width: 100, height: 40 }, { left: 20, top: 396 }],
])('the menu opens %s', (_where, trigger, place) => {
  expect(placeMenu(trigger, menu, region)).toMatchObject(place)
})
