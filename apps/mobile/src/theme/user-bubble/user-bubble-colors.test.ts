/*
 * Pins how stored choices are parsed, which seed colour a hue gives, and where the search for a
 * readable tint ends.
 */
import { expect, test } from 'vitest'
import {
  bubbleHueColor,
  parseUserBubblePreference,
  resolveUserBubbleColors,
  userBubbleSeed,
} from './user-bubble-colors'

// "constructor" would be found on a plain object through its prototype; the list of presets
// doesn't contain it.
test.each([
  ['#A1B2C3', '#a1b2c3'],
  ['sage', 'sage'],
  ['#abc', 'default'],
  ['constructor', 'default'],
  [7, 'default'],
])('%s is stored as %s', (value, preference) => {
  expect(parseUserBubblePreference(value)).toBe(preference)
})

test('hues give their seed colours', () => {
  expect([userBubbleSeed('peach'), userBubbleSeed('lavender'), bubbleHueColor(360)]).toEqual([
    ...['#cc8f59', '#9c59cc', '#cc5959'],
  ])
  expect(bubbleHueColor(-30)).toBe(bubbleHueColor(330))
})

// In the last row #777777 reaches just under 4.5 even on pure white, so no tint is left.
test.each([
  ['#ff0000', 'light', [], '#ffb3b3', '#e79b9b'],
  ['#ff0000', 'dark', [], '#491b1b', '#5f3131'],
  ['#ff0000', 'dark', ['#8a8a8a'], '#391b1b', '#4f3131'],
  ['sage', 'light', [], '#e4f7e9', '#ccdfd1'],
  ['sage', 'dark', [], '#27362a', '#3d4c40'],
  ['sage', 'light', ['#777777'], '#ffffff', '#e7e7e7'],
] as const)('%s in the %s theme beside %j', (preference, mode, further, background, border) => {
  expect(resolveUserBubbleColors(preference, mode, further)).toMatchObject({ background, border })
})
