/*
 * Checks `mailReadingColor` against a table of colours that stay, greys that give way to the
 * palette and hues that are darkened or mixed. The palette holds plain words, so a result shows
 * which entry was used.
 */
import { expect, test } from 'vitest'
import { mailReadingColor } from './reading-colors'

const palette = { surface: 'surface', text: 'text' }
test.each([
  ['background', 'rgb(255, 255, 255)', 'surface'],
  ['background', 'rgba(0, 0, 0, 0)', 'rgba(0, 0, 0, 0)'],
  ['background', 'rgb(20, 20, 40)', 'rgb(20, 20, 40)'],
  ['background', 'rgb(255, 200, 0)', 'rgba(129, 104, 14, 1)'],
  ['text', 'rgb(0, 0, 0)', 'text'],
  ['text', 'rgb(200, 200, 200)', 'rgb(200, 200, 200)'],
  ['text', 'rgb(200, 0, 0)', 'color-mix(in srgb, text 80%, rgb(200, 0, 0))'],
  ['text', 'red', 'red'],
] as const)('a %s of %s becomes %s', (role, color, shown) => {
  expect(mailReadingColor(color, role, palette)).toBe(shown)
})
