/*
 * Checks the arithmetic that places a pull-down menu and the walk through its nested actions,
 * without rendering anything. As in the open menu, the side is chosen first and then handed to the
 * placement.
 */
import { expect, test } from 'vitest'
import { menuSide, placeMenu } from './menu-placement'
import { hasActionablePullDownChoice, openMenuLevel, type PullDownMenuAction } from './pull-down-menu-action'

/**
 * The region ends at y 760, and the margin of 8 leaves menus the space from x 8 to 392.
 */
const region = { x: 0, y: 40, width: 400, height: 720 }
const trigger = (x: number, y: number) => ({ x, y, width: 44, height: 44 })

// In the first case the end edges would align at 350 + 44 - 282 = 112, but the margin allows 110
// at most. Near the bottom only 4 points remain below and 648 above, so a height of 300 starts at
// 700 - 4 - 300 = 396.
test.each([
  ['a header button at the end', trigger(350, 50), 300, { left: 110, top: 98, maxHeight: 654 }],
  ['a header button at the start', trigger(4, 50), 300, { left: 8, top: 98, maxHeight: 654 }],
  ['a title in the middle', { x: 96, y: 50, width: 212, height: 44 }, 300, { left: 61, top: 98, maxHeight: 654 }],
  ['a button near the bottom', trigger(4, 700), 300, { left: 8, top: 396, maxHeight: 648 }],
  ['a menu longer than both sides', trigger(4, 300), 900, { left: 8, top: 348, maxHeight: 404 }],
])('%s', (_case, at, height, place) => {
  expect(placeMenu(at, { width: 282, height }, region, menuSide(at, height, region))).toEqual(place)
})

const leaf = (id: string, more: Partial<PullDownMenuAction> = {}) => ({ id, title: id, ...more })

// An empty `subactions` list makes a plain choice, hence true; a submenu holding only disabled
// choices gives false.
test('a menu is worth opening when something in it, at any depth, can be chosen', () => {
  const off = leaf('off', { disabled: true })
  expect(hasActionablePullDownChoice([off, leaf('more', { subactions: [off] })])).toBe(false)
  expect(hasActionablePullDownChoice([off, leaf('empty', { subactions: [] })])).toBe(true)
  expect(hasActionablePullDownChoice([leaf('more', { subactions: [off, leaf('on')] })])).toBe(true)
})

// The path names 'sizes' alone: the section around it is shown in place and adds no level.
test('a submenu inside a section opens like any other', () => {
  const sizes = leaf('sizes', { subactions: [leaf('small'), leaf('large')] })
  const menu = [leaf('section:look', { displayInline: true, subactions: [sizes] })]
  expect(openMenuLevel(menu, ['sizes']).map(({ id }) => id)).toEqual(['small', 'large'])
})
